// Finds the pages of files that a list's entries come from, so that unchanged ones can be copied as they are
// stored
#pragma once

#include <map>
#include <unordered_map>

#include "io/multi/multi_formats.h"
#include "io/picture/image_index.h"

namespace pixolan {

// Whether the frames of these files may have to be read to be saved, as they depend on others.
bool IsFileOfFrames(TIOFileType fileType);

class TEntryPages {
public:
    // The component must outlive this object.
    explicit TEntryPages(TPixolanMIO& io) : fIO(io) {}

    // Returns the page that the entry's picture is, or was before it was changed. The name is empty when the
    // picture comes from elsewhere, or when the file has changed since.
    TIndexedFileName NameOf(int idx) const;
    // Returns what makes the picture of that page. Null when there is none, or when the file is of another
    // type.
    TPXPictureMaker InFile(int idx, TIOFileType fileType);
    // Does the same, also when the file has been replaced since the picture was loaded.
    TPXPictureMaker Original(int idx, TIOFileType fileType);
    // Does the same as InFile, but returns null for a picture that was changed since it came from its file,
    // or that is lent and may be changed at any time.
    TPXPictureMaker Unchanged(int idx, TIOFileType fileType);
    // Whether the entry has exactly the parameters of its page. Only this save has read them, so the program
    // can't have changed any.
    bool HasParamsOfPage(int idx) const;
    // Returns the page of a TIFF or DICOM file that the entry's picture equals again, as all its changes were
    // undone. The page is only compared if it is finer than the picture.
    TPXPictureMaker Undone(int idx, TIOFileType fileType);

    // Returns the places that the entries have in the file of entry `idx`; -1 for those from elsewhere.
    std::vector<int> PlacesInFileOf(int idx, const std::vector<int>& entries) const;
    // Whether the list lacks something of this file that a save would lose: it has only what a window shows
    // of measured values, or changed pages without all of their values, channels and planes.
    bool LackValuesOf(const QString& fileName) const;
    // Whether the list has pages of this TIFF file, which also holds planes of a microscope's stack without a
    // page, or figures that were drawn on its picture.
    bool LackPlanesOf(const QString& fileName) const;
    // Makes the entries independent of a file that is about to be replaced: the new file may have other pages
    // there.
    void FreeFrom(const QString& fileName);
    // Closes the files that were opened to find pages.
    void Close() {
        fFound.clear();
        fFiles.clear();
    }

private:
    class TFileToReplace;
    // Whether the entry's picture is a page of the file, or came from there before the file or the picture
    // was changed
    enum TOrigin : uint8_t { Elsewhere, FromFile, PageOfFile };

    TOrigin OriginOf(int idx, TFileToReplace& file) const;
    bool IsAsInFile(int idx) const;
    struct TFound {
        QString Name;
        TPXPictureMaker Make;
        bool HasParamsOfPage;
    };
    // Returns what InFile has found for the entry. Null when it hasn't been asked yet.
    const TFound* Found(const TPXImageInfo& info) const;
    // Returns null when the file can't be opened for its pages, or is of another type.
    const TPXPagesOfFile& PagesOf(const QString& fileName, TIOFileType fileType);

    TPixolanMIO& fIO;
    std::map<QString, TPXPagesOfFile> fFiles;               // by their names
    std::unordered_map<const TPXImageInfo*, TFound> fFound; // for entries without pixels
};

}
