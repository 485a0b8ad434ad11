// The texts in the cells of a thumbnail view.
#include <QLocale>

#include "foundation/desktop/file_names.h"
#include "foundation/desktop/folders.h"
#include "foundation/pxwords.h"
#include "foundation/text/numbers.h"
#include "io/picture/image_index.h"
#include "multiview/pxmview.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// Returns the field itself, not a copy, so that SetImageText() can write through it. Any position
// other than top and info means the bottom text.
QString& OwnText(TPXImageInfo& info, TPXTextPos position) {
    return position == pxtpTop ? info.TopText : position == pxtpInfo ? info.InfoText : info.BottomText;
}

// A date of 0 means that there is none and gives an empty text.
QString DateText(double days) {
    return days == 0 ? QString() : QLocale().toString(DaysToDateTime(days), QLocale::ShortFormat);
}

}

// The path column is headed as a folder because DescribeEntry() leaves the file name out of it.
QString GetMViewColumnName(TPXPixolanMViewDefaultText column) {
    switch (column) {
    case pxdtNone:
        break;
    case pxdtFilename:
        return LookupMsgWord(PXMsg_Filename);
    case pxdtFilePath:
        return LookupMsgWord(PXMsg_Folder);
    case pxdtImageDimensions:
        return LookupMsgWord(PXMsg_Dimensions);
    case pxdtImageDimAndSize:
        return LookupMsgWord(PXMsg_Dimensions) + ", " + LookupMsgWord(PXMsg_Size);
    case pxdtFileSize:
        return LookupMsgWord(PXMsg_Size);
    case pxdtFileCreateDate:
        return LookupMsgWord(PXMsg_DateCreated);
    case pxdtFileEditDate:
        return LookupMsgWord(PXMsg_DateModified);
    case pxdtFileType:
    case pxdtLayerKind:
        return LookupMsgWord(PXMsg_Type);
    case pxdtLayerNameKind:
        return LookupMsgWord(PXMsg_Name);
    case pxdtLayerDescription:
        return LookupMsgWord(PXMsg_Description);
    case pxdtLayerSizeAndPos:
        return LookupMsgWord(PXMsg_LocationSize);
    }
    // Reached for pxdtNone. The switch has no default, so a compiler can warn about a column that
    // lacks a case.
    return {};
}

QString TPXCustomMView::ImageText(int idx, TPXTextPos position) {
    return fList->HasIndex(idx) ? OwnText(*fList->GetImageInfo(idx), position) : QString();
}

void TPXCustomMView::SetImageText(int idx, TPXTextPos position, const QString& text) {
    if (fList->HasIndex(idx))
        SetLook(OwnText(*fList->GetImageInfo(idx), position), text);
}

// The entry's own text takes precedence over the default for that position. The handler is called
// last, with whatever was found, even if that is empty.
QString TPXCustomMView::GetDefaultText(int idx, TPXTextPos position) {
    if (!fList->HasIndex(idx))
        return {};
    QString text = ImageText(idx, position);
    if (text.isEmpty() && fDefaultText[position] != pxdtNone)
        text = DescribeEntry(idx, fDefaultText[position]);
    Fire(OnGetText, *this, idx, position, text);
    return text;
}

// An archive may have a folder's source type, but it is described like a file, with size and file
// type. Sort() goes by the source type alone and puts it among the folders.
bool TPXCustomMView::IsPlainFolder(const TPXImageInfo& info) {
    return info.SourceType == pxstFolderIcon && !info.IsArchive;
}

// Called for painting, so it reads no pictures. A size is included once it is known.
QString TPXCustomMView::DescribeEntry(int idx, TPXPixolanMViewDefaultText kind) {
    const TPXImageInfo& info = *fList->GetImageInfo(idx);
    const bool isFolder = IsPlainFolder(info) || info.SourceType == pxstDeviceIcon;
    // Splits the name only for the kinds that need it; a file name can carry the index of a frame.
    auto file = [&] { return SplitFileNameAndIndex(info.Filename); };
    switch (kind) {
    case pxdtFilename: {
        if (info.Filename.isEmpty())
            return {};
        const auto [name, frame] = file();
        // Frames count from 0 in the file name but from 1 on screen, so index 0 is shown as "
        // [1]". Names without an index get no brackets.
        return GetShellDisplayName(name) + (frame ? FormatText(" [%d]", *frame + 1) : QString());
    }
    case pxdtFilePath:
        return ExtractFilePath(file().Name);
    case pxdtImageDimensions: {
        // Pixels that are present give the size; otherwise the recorded original size serves, and
        // a width of 0 leaves the text empty.
        const TSize size =
            HasPixels(idx) ? ImageSize(idx) : TSize{info.ImageOriginalWidth, info.ImageOriginalHeight};
        return size.Width > 0 ? FormatText("%d x %d", size.Width, size.Height) : QString();
    }
    case pxdtImageDimAndSize:
        // Built from the two simpler kinds, so their rules apply here too: a folder, for example,
        // contributes no file size.
        return JoinWithSeparator(DescribeEntry(idx, pxdtImageDimensions), DescribeEntry(idx, pxdtFileSize),
                                 ", ");
    case pxdtFileSize:
        return isFolder || info.Filename.isEmpty() ? QString() : FormatByteSize(ImageFileSize(idx));
    case pxdtFileCreateDate:
        return DateText(ImageCreateDate(idx));
    case pxdtFileEditDate:
        return DateText(ImageEditDate(idx));
    case pxdtFileType:
        if (isFolder)
            return LookupMsgWord(PXMsg_Folder);
        return info.Filename.isEmpty() ? QString() : GetShellFileTypeName(file().Name, true).trimmed();
    // The kinds for layers have a column name but no text here.
    default:
        return {};
    }
}

// Styles other than these two show just the file name, as the last of the three texts.
std::array<TPXPixolanMViewDefaultText, 3> TPXCustomMView::TextsForStyle(TPXMStyle style) const {
    if (style == pxmsFlatAndWide)
        return {pxdtFilename, pxdtImageDimAndSize, pxdtFileEditDate};
    if (style == pxmsColumns)
        return {pxdtFilename, pxdtFileSize, pxdtFileEditDate};
    return {pxdtNone, pxdtNone, pxdtFilename};
}

}
