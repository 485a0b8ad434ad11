// The filter text of the dialogs that open and save pictures.
#include <set>

#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "io/formats/file_formats.h"
#include "params/format_table.h"

namespace pixolan {

namespace {

// These formats come first, in this order.
constexpr TIOFileType CommonFormats[] = {ioJPEG, ioPNG,  ioBMP, ioTIFF, ioGIF, ioDICOM, ioRAW,
                                         ioPXN,  ioPSD,  ioSVG, ioPDF,  ioPS,  ioJP2,   ioJ2K,
                                         ioHEIF, ioWEBP, ioHDP, ioWMF,  ioEMF, ioICO,   ioCUR};

// Entries are "description|masks".
class TFilterBuilder {
public:
    TFilterBuilder(bool forSave, TPXShowFormats shown, TIOFileType defaultType, int maxExtensions)
        : fForSave(forSave), fShown(shown), fDefaultType(defaultType), fMaxExtensions(maxExtensions) {}

    void AddImageFormats();
    void AddVideoFormats();
    void AddExtended(const QString& filter);
    QString Text() const;

private:
    // True when the dialog's kind of formats is one of `choices`, so each step of the builder
    // names the kinds it applies to.
    bool Shows(std::initializer_list<TPXShowFormats> choices) const {
        return std::count(choices.begin(), choices.end(), fShown) > 0;
    }
    bool ShowsMultiImages() const { return Shows({pxsfMultiImagesAndVideos, pxsfMultiImagesOnly}); }
    // Decides whether a registered format gets an entry of its own, for the direction given by
    // `fForSave`.
    bool CanBeListed(const TPXFileFormatInfo& format) const;
    void AddFormat(TIOFileType fileType);
    void AddEntry(TIOFileType fileType, const QString& name, const QStringList& shown,
                  const QStringList& masks);
    QString EntryForAll() const;

    bool fForSave;
    TPXShowFormats fShown;
    TIOFileType fDefaultType;
    int fMaxExtensions;
    // Each item holds one description and its masks with a bar between them, so joining the items
    // with bars keeps the two alternating.
    QStringList fEntries;
    // Stays empty until an entry for `fDefaultType` is added. `Text` falls back to the full list
    // while it is empty.
    QStringList fDefaultEntries;
    // These masks make up the entry for all files of the wanted kind, while `fFirstMasks` only
    // supplies the examples in its description.
    QStringList fAllMasks;
    QStringList fFirstMasks;
    std::set<TIOFileType> fDone = {ioPXV, ioALL}; // vector objects can't be shown
};

}

bool TFilterBuilder::CanBeListed(const TPXFileFormatInfo& format) const {
    // For PDF the active engine alone decides. The functions in the registry and the multi-image
    // checks aren't consulted.
    if (format.FileType == ioPDF)
        return PXGlobalSettings().ActivePDFEngine(!fForSave) != pxenNone;
    // WebP needs an engine and must then pass the general checks below as well.
    if (format.FileType == ioWEBP && PXGlobalSettings().ActiveWebPEngine(!fForSave) == pxenNone)
        return false;
    if (fForSave)
        return format.WriteFunction && (!ShowsMultiImages() || IsMIOWritableType(format.FileType));
    return format.ReadFunction && (!ShowsMultiImages() || IsMIOReadableType(format.FileType));
}

// `shown` only appears in the description, while `masks` does the filtering. A format may thus
// match more extensions than its description names.
void TFilterBuilder::AddEntry(TIOFileType fileType, const QString& name, const QStringList& shown,
                              const QStringList& masks) {
    fEntries << TranslateText(name) + " (" + shown.join(';') + ")|" + masks.join(';');
    // This replaces the list instead of extending it, so filters that the program adds must come
    // after all formats.
    if (fileType == fDefaultType)
        fDefaultEntries = {fEntries.last()};
}

void TFilterBuilder::AddFormat(TIOFileType fileType) {
    const TPXFileFormatInfo* format = GetFileFormatInfoByType(fileType);
    // The insertion into `fDone` comes last on purpose: a type is marked only when it really gets
    // an entry. It fails for a type that is already listed, which lets callers offer the same type
    // several times.
    if (!format || format->Extensions.isEmpty() || !CanBeListed(*format) || !fDone.insert(fileType).second)
        return;
    const QStringList masks = GetFileFormatExtensionMasks(fileType).split(';');
    // A length of -1 makes `mid` return everything. With a limit of 2, a format with five masks
    // adds two of them to the entry for all images, but keeps all five in its own entry.
    fAllMasks << masks.mid(0, fMaxExtensions > 0 ? fMaxExtensions : -1);
    fFirstMasks << masks.first();
    AddEntry(fileType, format->FullName, masks.mid(0, FormatRow(fileType).ShownExtensions), masks);
}

void TFilterBuilder::AddImageFormats() {
    // With priority for layers, these formats merely move to the front. The loops below offer them
    // again, and `AddFormat` drops the repetitions.
    if (Shows({pxsfLayerFormatsOnly, pxsfLayerFormatsPriority}))
        for (TIOFileType fileType : CommonFormats)
            if (FormatRow(fileType).Is(ftLayers))
                AddFormat(fileType);
    if (Shows({pxsfVideosOnly, pxsfLayerFormatsOnly}))
        return;
    // Multi-image dialogs skip the fixed order and list the formats as they stand in the registry.
    if (!ShowsMultiImages())
        for (TIOFileType fileType : CommonFormats)
            AddFormat(fileType);
    // Adds what the fixed list lacks, such as the formats of plug-ins.
    for (int i = 0; i < PXGlobalSettings().FileFormatCount(); ++i)
        AddFormat(PXGlobalSettings().GetFileFormat(i)->FileType);
}

void TFilterBuilder::AddVideoFormats() {
    if (!Shows({pxsfImagesAndVideos, pxsfVideosOnly, pxsfAllOnly, pxsfMultiImagesAndVideos}))
        return;
    // Videos have no row in the registry, so they bypass `AddFormat` with its checks, and the
    // limit on the number of masks doesn't apply to them.
    auto add = [this](TIOFileType fileType, const char* name) {
        const QStringList masks = GetFileFormatExtensionMasks(fileType).toLower().split(';');
        fAllMasks << masks;
        fFirstMasks << masks;
        AddEntry(fileType, name, masks, masks);
    };
    add(ioAVI, "AVI Video");
    // AVI is the only type of video offered for saving.
    if (!fForSave) {
        add(ioMPEG, "MPEG Video");
        add(ioWMV, "Windows Media Video");
    }
}

void TFilterBuilder::AddExtended(const QString& filter) {
    if (filter.isEmpty())
        return;
    fEntries << filter;
    // With a default type, `Text` uses only the default entries of the two lists, so the program's
    // filters have to be added there too.
    if (!fDefaultEntries.isEmpty())
        fDefaultEntries << filter;
    const QStringList parts = filter.split('|');
    // Masks are at the odd positions: "A|*.a|B|*.b;*.c" contributes "*.a" and "*.b;*.c".
    for (qsizetype i = 1; i < parts.size(); i += 2)
        fAllMasks << parts[i].trimmed();
}

QString TFilterBuilder::EntryForAll() const {
    const QString masks = fAllMasks.join(';');
    // The description for videos names all masks, unlike the one for images, which is shortened.
    if (fShown == pxsfVideosOnly)
        return LookupMsgWord(PXMsg_AllVideoFiles) + " (" + masks + ")|" + masks;
    const TMsgLanguageWords word = fShown == pxsfLayerFormatsOnly ? PXMsg_AllLayerImageFiles
                                   : ShowsMultiImages()           ? PXMsg_AllMultiImageFiles
                                                                  : PXMsg_AllImageFiles;
    // Names the first masks of up to five formats, followed by dots, but filters by all masks
    // collected.
    return LookupMsgWord(word) + " (" + fFirstMasks.mid(0, 5).join(';') + "...)|" + masks;
}

QString TFilterBuilder::Text() const {
    // A save gets no entries for all files. When the default type couldn't be listed, all entries
    // are offered instead.
    if (fForSave)
        return (fDefaultEntries.isEmpty() ? fEntries : fDefaultEntries).join('|');
    // When opening, the default type comes first, then the entries for all files. The single
    // formats follow only when there is no default entry.
    QStringList entries = fDefaultEntries;
    if (fShown != pxsfAllOnly)
        entries << EntryForAll();
    entries << LookupMsgWord(PXMsg_AllFiles) + " (*.*)|*.*";
    if (fDefaultEntries.isEmpty())
        entries << fEntries;
    return entries.join('|');
}

QString BuildFileDialogFilter(bool forSave, TPXShowFormats showFormats, TIOFileType defaultFileType,
                              int maxExtensions, const QString& extendedFilters) {
    // The order of the calls matters: it sets the order of the entries, and `AddExtended` relies
    // on the default entry being there already. A filter of mere blanks is trimmed to nothing and
    // ignored.
    TFilterBuilder builder(forSave, showFormats, defaultFileType, maxExtensions);
    builder.AddImageFormats();
    builder.AddVideoFormats();
    builder.AddExtended(extendedFilters.trimmed());
    return builder.Text();
}

}
