// The order of a thumbnail view's entries.
#include <algorithm>
#include <numeric>

#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/questions.h"
#include "multiview/loading/entry_reader.h"
#include "multiview/pxmview.h"

namespace pixolan {

namespace {

// Cuts the leading run of digits off `text` and returns it without leading zeros, as a view into
// the same characters. "007a" gives "7" and leaves "a"; "000" gives an empty view, so zero counts
// as shorter than other numbers.
QStringView TakeNumber(QStringView& text) {
    qsizetype zeros = 0, end = 0;
    while (end < text.size() && text[end].isDigit())
        if (text[end++] == '0' && zeros == end - 1)
            ++zeros;
    const QStringView number = text.sliced(zeros, end - zeros);
    text = text.sliced(end);
    return number;
}

// "scan9" comes before "scan10".
int CompareNames(QStringView a, QStringView b) {
    while (!a.isEmpty() && !b.isEmpty()) {
        if (a[0].isDigit() && b[0].isDigit()) {
            const QStringView x = TakeNumber(a), y = TakeNumber(b);
            // Without leading zeros, the longer number is the larger one, so digits are compared
            // without conversion and long runs can't overflow: for "9" and "10" the order is 1 - 2
            // = -1.
            if (const int order = x.size() != y.size() ? int(x.size() - y.size()) : x.compare(y))
                return order;
        } else if (a[0] != b[0]) {
            // Digits of all scripts have the same place among the other characters.
            auto rank = [](QChar c) { return c.isDigit() ? u'0' : c.unicode(); };
            // At most one of the two is a digit here, since pairs of digits take the first branch,
            // so the result is never 0.
            return rank(a[0]) - rank(b[0]);
        } else {
            a = a.sliced(1);
            b = b.sliced(1);
        }
    }
    // The name that ends first comes first: "scan" before "scan1". Names such as "a01" and "a1"
    // are equal.
    return int(!a.isEmpty()) - int(!b.isEmpty());
}

// Letters with accents are sorted beside those without.
QString Comparable(const QString& name, bool caseSensitive) {
    // This form splits "é" into "e" and a combining mark, which puts it after "ez" but before "f".
    const QString plain = name.normalized(QString::NormalizationForm_D);
    return caseSensitive ? plain : plain.toCaseFolded();
}

// Computed once per entry before sorting. Fields that the chosen order doesn't use keep their
// defaults and so compare as equal.
struct TSortKey {
    bool IsFolder;
    double Number = 0;
    QString Text;
    QString Name; // for entries that are otherwise equal
};

}

TPXPixolanMViewSortBy SortKeyOfColumn(TPXPixolanMViewDefaultText column) {
    switch (column) {
    case pxdtFilename:
        return pxsbFilenameWithoutPath;
    case pxdtFilePath:
        return pxsbFilename;
    case pxdtImageDimensions:
    case pxdtImageDimAndSize:
        return pxsbImageSize;
    case pxdtFileSize:
        return pxsbFileSize;
    case pxdtFileCreateDate:
        return pxsbCreateDate;
    case pxdtFileEditDate:
        return pxsbEditDate;
    case pxdtFileType:
        return pxsbFileType;
    default:
        return pxsbNone;
    }
}

void TPXCustomMView::Sort(TPXPixolanMViewSortBy orderBy, bool ascending, bool caseSensitive) {
    fSortOrder = orderBy;
    // Natural sorting is the only option that outlasts a call; the others follow from the
    // arguments.
    fSortOptions = fSortOptions * TPXMSortOptions{pxsNaturalSorting};
    if (!ascending)
        fSortOptions.Include(pxsDescending);
    if (caseSensitive)
        fSortOptions.Include(pxsCaseSensitive);

    // Some dates and sizes are read from the files, but sorting must not ask for passwords.
    const TQuestionsUntilCancelled silence(/*mayAsk=*/false);
    // Pictures are read before any key is built, in the order of PlaceToRead(). Cells are
    // remembered instead of indexes, so an entry that moves meanwhile is still found and one that
    // has gone is skipped.
    if (orderBy == pxsbImageSize || (orderBy == pxsbCreateDate && PXGlobalSettings().UseEXIFDateTime())) {
        std::vector<std::pair<int, TCellRef>> cells;
        for (int idx = 0; idx < ImageCount(); ++idx)
            cells.emplace_back(fReader->PlaceToRead(ImageFileName(idx)), CellAt(idx));
        std::ranges::stable_sort(cells, {}, &std::pair<int, TCellRef>::first);
        for (const auto& [place, cell] : cells)
            if (const int idx = IndexOf(cell); idx >= 0)
                ObtainImageNow(idx, false, true);
    }
    std::vector<TSortKey> keys;
    for (int idx = 0; idx < ImageCount(); ++idx) {
        const TPXImageInfo& info = *fList->GetImageInfo(idx);
        TSortKey& key = keys.emplace_back(
            TSortKey{info.SourceType == pxstFolderIcon || info.SourceType == pxstDeviceIcon});
        // Without an order only folders are told apart, and the stable sort leaves the rest as it
        // was.
        if (orderBy != pxsbNone)
            key.Name = Comparable(orderBy == pxsbFilename ? info.Filename : ExtractFileName(info.Filename),
                                  caseSensitive);
        if (orderBy == pxsbFileType && !key.IsFolder) {
            key.Text = GetFileExtLower(info.Filename, false).section("::", 0, 0);
        } else if (orderBy == pxsbFileSize && !key.IsFolder) {
            key.Number = double(ImageFileSize(idx));
        } else if (orderBy == pxsbCreateDate) {
            key.Number = ImageCreateDate(idx);
        } else if (orderBy == pxsbEditDate) {
            key.Number = ImageEditDate(idx);
        } else if (orderBy == pxsbImageSize) {
            const TSize size = ImageSize(idx);
            // Sizes are ordered by area, so 200 x 300 ties with 300 x 200. Multiplying as double
            // avoids overflow of int.
            key.Number = double(size.Width) * size.Height;
        }
    }

    // Names used only to break ties ascend even in a descending sort.
    const bool namesDescend = !ascending && (orderBy == pxsbFilename || orderBy == pxsbFilenameWithoutPath);
    std::vector<int> order(keys.size());
    std::iota(order.begin(), order.end(), 0);
    // `order` holds old indexes in their new sequence. Folders come first in both directions, and
    // equal keys must return false both ways, as the sort requires.
    std::ranges::stable_sort(order, [&](int first, int second) {
        const TSortKey &a = keys[size_t(first)], &b = keys[size_t(second)];
        if (a.IsFolder != b.IsFolder)
            return a.IsFolder;
        if (a.Number != b.Number)
            return (a.Number < b.Number) == ascending;
        if (a.Text != b.Text)
            return (a.Text < b.Text) == ascending;
        const int names =
            fSortOptions.Has(pxsNaturalSorting) ? CompareNames(a.Name, b.Name) : a.Name.compare(b.Name);
        return namesDescend ? names > 0 : names < 0;
    });
    if (!std::ranges::is_sorted(order))
        fList->Reorder(order);
    Update();
}

}
