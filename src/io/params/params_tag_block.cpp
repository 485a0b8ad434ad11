#include "io/params/params_tag_block.h"

#include "bitmap/metadata/imaging_annot.h"
#include "codecs/exif/exif_writer.h"
#include "codecs/metadata_blocks.h"
#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_tree.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"

namespace pixolan {

// Holds the EXIF data exactly as in the picture's file
static constexpr uint16_t FileBlockTag = 65000;
// Marks a picture without EXIF data, whose fields only hold a few texts about it
static constexpr uint16_t FieldsAloneTag = 65001;

QByteArray BuildTagBlock(const TIOParams& params) {
    std::atomic<bool> aborting = false;
    TMemoryStream block;
    TTIFFHeader header{0x4949, 42, 0};
    block.WriteValue(header);
    const bool hasExif = HasExifToWrite(params); // takes long, and the directory is written twice
    header.PosIFD = WriteDirectoryAndValues(block, aborting, [&](TPXTIFFIFDWriter& tags, TStream& values) {
        // A directory needs an entry.
        tags.WriteSingleLong(254, 0);
        if (hasExif)
            WriteExifFields(tags, values, params, aborting);
        tags.WriteArrayOfByte(values, FileBlockTag, tdUndefined, params.EXIF_Block);
        if (!params.EXIF_HasEXIFData)
            tags.WriteSingleLong(FieldsAloneTag, 1);
        tags.WriteArrayOfByte(values, 700, tdByte, params.XMP_Info());
        tags.WriteArrayOfByte(values, ImagingAnnotTIFFTag, tdByte,
                              params.ImagingAnnot().SaveToStandardBuffer());
    });
    if (aborting)
        throw EPXException(FormatPXError(pxerWrite));
    block.SetPosition(0);
    block.WriteValue(header);
    return block.Bytes();
}

// Reads into separate parameters: the reader would apply the page number of `params` to the block, and change
// their other values.
bool ReadTagBlock(const QByteArray& block, TIOParams& params) {
    TSilentProgress progress;
    TMemoryStream stream(block);
    TIOParams read;
    int pageCount = 0;
    TiffReadStream(stream, nullptr, read, progress, pageCount, nullptr, {.IsEXIFData = true});
    if (progress.HasFailed)
        return false;
    if (!read.EXIF_HasEXIFData)
        read.ResetEXIF();
    const std::optional<TTIFFTree> tree = ReadTIFFTree(std::make_shared<TMemoryStream>(block));
    const auto find = [&](uint16_t tag) {
        return tree && !tree->Pages.empty() ? tree->Pages[0].Find(tag) : nullptr;
    };
    const TTIFFEntry* fileBlock = find(FileBlockTag);
    read.EXIF_Block = fileBlock ? fileBlock->Values : QByteArray();
    read.EXIF_HasEXIFData = read.EXIF_HasEXIFData && !find(FieldsAloneTag);
    CopyExifFields(read, params, true);
    params.SetXMP_Info(read.XMP_Info());
    params.ImagingAnnot().Assign(read.ImagingAnnot());
    return true;
}

}
