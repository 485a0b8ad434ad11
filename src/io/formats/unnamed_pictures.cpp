#include "io/formats/unnamed_pictures.h"

#include <algorithm>

#include "codecs/dicom/dicom.h"
#include "foundation/desktop/file_names.h"
#include "platform/files/streams.h"

namespace pixolan {

static bool IsDigit(QChar c) {
    return c >= u'0' && c <= u'9';
}

static bool MayBeUnnamed(const QString& fileName) {
    // A name may also be a long number with dots, which identifies the picture.
    return std::ranges::all_of(GetFileExtLower(fileName, false), IsDigit) &&
           ExtractFileName(fileName).compare(u"DICOMDIR", Qt::CaseInsensitive) != 0;
}

bool IsUnnamedPicture(const QString& fileName) try {
    if (!MayBeUnnamed(fileName) || !CheckFileExists(fileName)) // also if its disk doesn't answer
        return false;
    TFileStream file(fileName, fmOpenRead);
    return DicomIsValidStream(file);
} catch (const EFileError&) {
    return false;
}

// Returns the name with a class of characters for each digit.
static QString MaskOf(const QString& name) {
    QString mask;
    for (const QChar c : name)
        mask += IsDigit(c) ? QStringLiteral("[0-9]") : QString(QStringLiteral("*?[").contains(c) ? u'?' : c);
    return mask;
}

bool TUnnamedPictures::Has(const QString& fileName) {
    if (!MayBeUnnamed(fileName))
        return false;
    const QString mask = MaskOf(ExtractFileName(fileName));
    const bool isFound = fMasks.contains(mask) || IsUnnamedPicture(fileName);
    if (isFound)
        fMasks.insert(mask);
    return isFound;
}

}
