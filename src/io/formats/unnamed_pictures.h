// Medical pictures whose names don't tell what they are: on a patient's disc, DICOM files have no extension.
#pragma once

#include <QSet>
#include <QString>

namespace pixolan {

// Whether the file has no extension, or one that is only a number. The list of a disc's pictures (DICOMDIR)
// isn't a picture itself.
bool MayBeUnnamedPicture(const QString& fileName);
// Also reads the first bytes of such a file, which may be in a ZIP archive or an image of a disc.
bool IsUnnamedPicture(const QString& fileName);

// Finds such pictures among the files of a folder.
class TUnnamedPictures {
public:
    // Reads only one of several files whose names differ in nothing but digits, as do IM00001 and IM00002.
    bool Has(const QString& fileName);
    // Returns masks for the names of all that were found. A digit stands for any digit.
    const QSet<QString>& Masks() const { return fMasks; }

private:
    QSet<QString> fMasks;
};

}
