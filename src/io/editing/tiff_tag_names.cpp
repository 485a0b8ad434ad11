/*
 * Gives a readable name for a tag of a page, from a fixed table of TIFF codes. GetTagDescription
 * gets the code through GetTagCode and looks it up; what the table doesn't list is called
 * "Unknown".
 */
#include <algorithm>

#include "io/editing/tiff_handler.h"

namespace pixolan {

namespace {

// One row of the table. The names are literals, so the pointers stay valid for the whole run of
// the program.
struct TTagName {
    int Code;
    const char* Name;
};

// clang-format off
constexpr TTagName TagNames[] = {
    {254, "NewSubfileType"}, {255, "SubfileType"}, {256, "ImageWidth"}, {257, "ImageHeight"},
    {258, "BitsPerSample"}, {259, "Compression"}, {262, "PhotometricInterpretation"}, {263, "Thresholding"},
    {264, "CellWidth"}, {265, "CellHeight"}, {266, "FillOrder"}, {269, "DocumentName"},
    {270, "ImageDescription"}, {271, "Manufacturer"}, {272, "Model"}, {273, "StripOffsets"},
    {274, "Orientation"}, {277, "SamplesPerPixel"}, {278, "RowsPerStrip"}, {279, "StripByteCounts"},
    {280, "MinSampleValue"}, {281, "MaxSampleValue"}, {282, "XResolution"}, {283, "YResolution"},
    {284, "PlanarConfiguration"}, {285, "PageName"}, {286, "XPosition"}, {287, "YPosition"},
    {288, "FreeOffsets"}, {289, "FreeByteCounts"}, {290, "GrayResponseUnit"}, {291, "GrayResponseCurve"},
    {292, "T4Options"}, {293, "T6Options"}, {296, "ResolutionUnit"}, {297, "PageNumber"},
    {301, "TransferFunc"}, {305, "Software"}, {306, "DateTime"}, {315, "Artist"}, {316, "HostComputer"},
    {317, "Predictor"}, {318, "WhitePoint"}, {319, "PrimaryChromaticities"}, {320, "ColorMap"},
    {321, "HalftoneHints"}, {322, "TileWidth"}, {323, "TileLength"}, {324, "TileOffsets"},
    {325, "TileByteCounts"}, {326, "BadFaxLines"}, {327, "CleanFaxData"}, {328, "ConsecutiveBadFaxLines"},
    {330, "SubIFDs"}, {332, "InkSet"}, {333, "InkNames"}, {334, "NumberOfInks"}, {336, "DotRange"},
    {337, "TargetPrinter"}, {338, "ExtraSamples"}, {339, "SampleFormat"}, {340, "SMinSampleValue"},
    {341, "SMaxSampleValue"}, {342, "TransferRange"}, {347, "JPEGTables"}, {512, "JPEGProc"},
    {513, "JPEGInterchangeFormat"}, {514, "JPEGInterchangeFormatLength"}, {515, "JPEGRestartInterval"},
    {517, "JPEGLosslessPredictors"}, {518, "JPEGPointTransforms"}, {519, "JPEGQTables"},
    {520, "JPEGDCTables"}, {521, "JPEGACTables"}, {529, "YCbCrCoefficients"}, {530, "YCbCrSubSampling"},
    {531, "YCbCrPositioning"}, {532, "ReferenceBlackWhite"}, {700, "XMP"}, {32932, "Wang Imaging Annot."},
    {33432, "Copyright"}, {33723, "IPTC Info"}, {34377, "PhotoshopTags"}, {34665, "Sub EXIF"},
    {34675, "ICC Color Profile"}, {34853, "EXIF GPS IFD"}, {37398, "EP Standard"},
    {40965, "Interoperability IFD"}, {50706, "DNGVersion"},
};
// clang-format on

}

// Searches from the front, so the table needn't be sorted, and the first row would win if a code
// stood there twice. For a missing page GetTagCode returns -1, which no row has, so the answer is
// "Unknown" there, too. A bad tag index on an existing page raises instead. Code 256, for example,
// gives "ImageWidth", while 260 isn't listed and gives "Unknown".
QByteArray TPXTIFFHandler::GetTagDescription(int pageIndex, int tagIndex) const {
    const TTagName* found = std::ranges::find(TagNames, GetTagCode(pageIndex, tagIndex), &TTagName::Code);
    return found == std::end(TagNames) ? "Unknown" : found->Name;
}

}
