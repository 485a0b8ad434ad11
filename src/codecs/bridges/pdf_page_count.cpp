/*
 * Counts the pages of a PDF document held in a stream or a file. The whole document is read into
 * memory and given to the PDF engine together with the password. If the engine yields no count, a
 * plain text search through the same bytes tries to find it.
 */
#include "codecs/bridges/pdf_page_count.h"

#include "platform/engines/pdf_engine.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

// For documents that the engine refuses: returns the count in the root of the page tree, which isn't
// encrypted even if there is a password.
int ScanForPageCount(const QByteArray& document) {
    qsizetype start = 0;
    while ((start = document.indexOf("<<", start)) >= 0) {
        const qsizetype end = document.indexOf(">>", start);
        if (end < 0)
            return 0;
        // The slice ends at the first ">>", so for nested dictionaries it stops where the inner
        // one closes.
        const QByteArrayView dictionary = QByteArrayView(document).sliced(start, end - start);
        const qsizetype count = dictionary.indexOf("/Count ");
        // Only the root of the page tree has no /Parent; the nodes below it count just their own
        // branch.
        if (count >= 0 && dictionary.contains("/Type /Pages") && !dictionary.contains("/Parent")) {
            // Skips the seven characters of "/Count ". From "/Count 12 /Kids" the loop takes two
            // digits and returns 12; without a digit, toInt gives 0.
            const QByteArrayView digits = dictionary.sliced(count + 7);
            qsizetype length = 0;
            while (length < digits.size() && digits[length] >= '0' && digits[length] <= '9')
                ++length;
            return digits.first(length).toInt();
        }
        start = end;
    }
    return 0;
}

}

int GetPdfStreamPageCount(TStream& stream, const QString& password) {
    const int64_t position = stream.Position();
    stream.SetPosition(0);
    const QByteArray document = stream.ReadBytes(stream.Size());
    // The position is put back before the engine runs, so its result can't affect that.
    stream.SetPosition(position);
    const auto pages = Engine<IPdfStructureEngine>().CountPages(document, password.toUtf8());
    return pages ? *pages : ScanForPageCount(document);
}

int GetPdfFilePageCount(const QString& fileName, const QString& password) {
    TFileStream stream(fileName, fmOpenRead);
    return GetPdfStreamPageCount(stream, password);
}

}
