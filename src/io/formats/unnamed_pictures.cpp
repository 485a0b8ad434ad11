/*
 * Recognises DICOM pictures that have no telling extension, first by the name and then by the
 * beginning of the content. The cheap test of the name comes before any file or archive is opened.
 * For a folder, the names that were found are kept as masks, so that a series of numbered files
 * needs only one of them to be read.
 */
#include "io/formats/unnamed_pictures.h"

#include <algorithm>

#include "codecs/dicom/dicom.h"
#include "foundation/desktop/file_names.h"
#include "io/archives/archive_pictures.h"
#include "platform/files/streams.h"

namespace pixolan {

// Only ASCII digits count, which are also the ones that "[0-9]" in a mask matches. QChar::isDigit
// would accept those of other scripts.
static bool IsDigit(QChar c) {
    return c >= u'0' && c <= u'9';
}

bool MayBeUnnamedPicture(const QString& fileName) {
    // A name may also be a long number with dots, which identifies the picture.
    return std::ranges::all_of(GetFileExtLower(fileName, false), IsDigit) &&
           ExtractFileName(fileName).compare(u"DICOMDIR", Qt::CaseInsensitive) != 0;
}

// Other archives would have to be unpacked up to the member.
static bool IsInSearchableArchive(const QString& path) {
    const QString archive = GetArchiveFileOfPath(path, true);
    // A path that comes back unchanged isn't inside an archive, so an archive itself isn't
    // searched here.
    return archive != path && (FileHasExt(archive, ".zip") || FileHasExt(archive, ".iso"));
}

static bool IsMedicalMember(const QString& path) {
    const TOpenArchive opened = TArchiveSource(path, {}).Open();
    bool isMedical = false;
    const auto lookAtBeginning = [&](int64_t, QByteArrayView piece) {
        TMemoryStream beginning(piece.toByteArray());
        isMedical = DicomIsValidStream(beginning);
        // The first piece is enough for the test, so no more of the member is asked for. If no
        // piece arrives, the result stays false.
        return false;
    };
    opened.Archive->ExtractItem(opened.Archive->FindItemByPath(opened.Member), lookAtBeginning, false);
    return isMedical;
}

bool IsUnnamedPicture(const QString& fileName) try {
    if (!MayBeUnnamedPicture(fileName))
        return false;
    if (IsInSearchableArchive(fileName))
        return IsMedicalMember(fileName);
    if (!CheckFileExists(fileName)) // also if its disk doesn't answer
        return false;
    TFileStream file(fileName, fmOpenRead);
    return DicomIsValidStream(file);
} catch (const EPlatformError&) {
    return false;
}

// Returns the name with a class of characters for each digit.
static QString MaskOf(const QString& name) {
    QString mask;
    // IM01 becomes IM[0-9][0-9]. The characters *, ? and [ have a meaning in masks, so each is
    // replaced by ?, which also matches the character itself.
    for (const QChar c : name)
        mask += IsDigit(c) ? QStringLiteral("[0-9]") : QString(QStringLiteral("*?[").contains(c) ? u'?' : c);
    return mask;
}

bool TUnnamedPictures::Has(const QString& fileName) {
    if (!MayBeUnnamedPicture(fileName))
        return false;
    const QString mask = MaskOf(ExtractFileName(fileName));
    // Once IM00001 is found, IM00002 is accepted without being read, but IM1 has another mask and
    // is read. The mask lacks the folder, so an object must serve one folder only. Failures aren't
    // remembered.
    const bool isFound = fMasks.contains(mask) || IsUnnamedPicture(fileName);
    if (isFound)
        fMasks.insert(mask);
    return isFound;
}

}
