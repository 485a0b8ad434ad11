/*
 * Moves metadata between the parameters and the blocks that image files store: EXIF, XMP and
 * colour profiles. On reading, TakeMetadata and ReadXmpMarkers fill the parameters. On writing,
 * MetadataWithoutIptc builds on MetadataWithDpi, and that on MetadataToWrite. A long XMP packet
 * may be split: its start is in XMP_Info, while the rest stays as pieces in the list of JPEG
 * markers, tied to it by a digest. Code that needs the whole packet therefore has to ask
 * WholeXmpPacket, and a changed rest needs a new digest.
 */
#include "codecs/metadata_blocks.h"

#include <algorithm>
#include <map>

#include <QCryptographicHash>
#include <QRegularExpression>

#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/metadata/xmp_properties.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/exif/exif_block.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/jpeg/jpeg_resources.h"
#include "codecs/repeated_texts.h"
#include "codecs/tiff/tiff.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "params/exif/maker_note.h"
#include "params/exif/resolution_unit.h"
#include "params/io_params.h"
#include "params/tiff/tiff_bytes.h"
#include "platform/files/streams.h"
#include "platform/text/text.h"

namespace pixolan {

static constexpr int ExifHeaderSize = 6;

bool IsExifMarker(const QByteArray& data) {
    // The sixth byte of the header isn't compared, but ParseExifBlock skips it as well.
    return data.startsWith(QByteArrayView("Exif\0", 5));
}

// Reads the block as a small TIFF file into parameters of its own, so that a damaged block leaves
// `params` untouched. A missing or damaged thumbnail is no failure, but an earlier one is removed
// in any case.
bool ParseExifBlock(const QByteArray& data, TIOParams& params, bool hasHeader) {
    if (hasHeader && !IsExifMarker(data))
        return false;
    const QByteArray bytes = WithWholeMakerNote(hasHeader ? data.mid(ExifHeaderSize) : data);
    TMemoryStream stream(bytes);
    TTiffReadOptions options;
    options.OffsetsFromHere = true;
    options.IsEXIFData = true;
    int pageCount = 0;
    TSilentProgress progress;

    TIOParams block;
    TiffReadStream(stream, nullptr, block, progress, pageCount, nullptr, options);
    if (progress.HasFailed)
        return false;
    CopyExifFields(block, params, false);
    params.SetEXIF_Orientation(block.EXIF_Orientation());
    params.TIFF_DocumentName = block.TIFF_DocumentName;
    params.TIFF_PageName = block.TIFF_PageName;
    params.EXIF_HasEXIFData = true;
    params.EXIF_Block = data.left(hasHeader ? ExifHeaderSize : 0) + bytes;

    // The thumbnail is the second page.
    params.SetEXIF_Bitmap(nullptr);
    if (pageCount < 2)
        return true;
    auto thumbnail = std::make_unique<TPXBitmap>();
    TIOParams page;
    // The thumbnail isn't turned while it is read, as it is turned below by the orientation of the
    // picture.
    page.GetMetaData = page.TIFF_EnableAdjustOrientation = false;
    page.SetImageIndex(1);
    options.IsExifThumb = true;
    stream.SetPosition(0);
    TiffReadStream(stream, thumbnail.get(), page, progress, pageCount, nullptr, options);
    if (!progress.HasFailed && !thumbnail->IsEmpty()) {
        ApplyExifOrientation(*thumbnail, params.EXIF_Orientation());
        params.SetEXIF_Bitmap(std::move(thumbnail));
    }
    return true;
}

// Describes pixels that are already turned. Both EXIF and XMP have to say 1, or a reader would
// turn the picture again; the former orientation survives in EXIF_TurnedFrom.
static void TellUpright(TIOParams& params, TSize picture, int orientation) {
    params.FollowOrientation(orientation, {params.OriginalWidth, params.OriginalHeight});
    params.SetEXIF_Orientation(1);
    params.EXIF_TurnedFrom = orientation;
    params.EXIF_OrientationIsOpen = true;
    QByteArray packet = params.XMP_Info();
    SetXmpOrientation(packet, 1);
    params.SetXMP_Info(packet);
    params.Width = picture.Width;
    params.Height = picture.Height;
}

void TurnUpright(TPXBitmap& picture, int orientation, TIOParams& params) {
    ApplyExifOrientation(picture, orientation);
    TellUpright(params, {picture.Width(), picture.Height()}, orientation);
}

void TellUpright(TIOParams& params, TSize picture) {
    TellUpright(params, picture, params.EXIF_Orientation());
}

TMetadataBlocks MetadataToWrite(TIOParams& params, const char* colors) {
    TMetadataBlocks blocks{.Xmp = WholeXmpPacket(params), .Profile = ProfileToWrite(params, colors)};
    if (HasExifToWrite(params))
        blocks.Exif = BuildExifBlock(params, false);
    return blocks;
}

// Expresses the shape as unequal resolutions without a unit. Pixels twice as wide as high, with a
// default of 96 dpi, give 48 dpi across and 96 down. Square pixels and sides that aren't positive
// change nothing.
void SetPixelShape(TIOParams& params, TDPoint sides) {
    if (std::min(sides.X, sides.Y) <= 0 || sides.X == sides.Y)
        return;
    const double scale = PXGlobalSettings().DefaultDpiX() * std::min(sides.X, sides.Y);
    params.SetExactDpi(scale / sides.X, scale / sides.Y);
    params.EXIF_ResolutionUnit = ruNone;
}

// Without a unit, equal resolutions say nothing, but unequal ones still tell the pixels' shape.
bool HasDpiToWrite(const TIOParams& params) {
    return params.EXIF_ResolutionUnit != ruNone || params.DpiX() != params.DpiY();
}

TMetadataBlocks MetadataWithDpi(TIOParams& params, const char* colors) {
    const bool tellsDpi = HasDpiToWrite(params);
    if (tellsDpi)
        params.PutDpiIntoExif();
    TMetadataBlocks blocks = MetadataToWrite(params, colors);
    // The parameters had nothing for an EXIF block, so one is built from fresh parameters that are
    // given just the resolution.
    if (blocks.Exif.isEmpty() && tellsDpi) {
        TIOParams resolution;
        resolution.SetFileDpi(params.ExactDpiX(), params.ExactDpiY());
        blocks.Exif = BuildExifBlock(resolution, false);
    }
    return blocks;
}

TMetadataBlocks MetadataWithoutIptc(TIOParams& params, const char* colors) {
    TMetadataBlocks blocks = MetadataWithDpi(params, colors);
    AddTextsOfIptc(params, blocks.Xmp);
    return blocks;
}

// The profile is taken even when metadata aren't wanted. When they are, an empty XMP block
// replaces the packet, whereas an empty EXIF block leaves the fields as they were.
void TakeMetadata(const TMetadataBlocks& blocks, TIOParams& params) {
    if (params.GetMetaData) {
        if (!blocks.Exif.isEmpty())
            ParseExifBlock(blocks.Exif, params, IsExifMarker(blocks.Exif));
        params.SetXMP_Info(blocks.Xmp);
    }
    if (!blocks.Profile.isEmpty())
        params.InputICCProfile().LoadFromBuffer(blocks.Profile);
}

// ---- XMP in JPEG markers ----
//
// A packet that is too long for a marker is cut into pieces. Each piece follows the packet's digest, its size
// and the piece's offset. The usual XMP marker then names the digest.

static constexpr QByteArrayView XmpIdentifier("http://ns.adobe.com/xap/1.0/\0", 29),
    PieceIdentifier("http://ns.adobe.com/xmp/extension/\0", 35);
static constexpr qsizetype DigestSize = 32, PieceHeaderSize = PieceIdentifier.size() + DigestSize + 8;

// PacketInPieces compares a packet with this text byte by byte, so changing it would leave packets
// written earlier unrecognised.
static QByteArray PacketNaming(const QByteArray& digest) {
    return "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\"><rdf:RDF "
           "xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"><rdf:Description rdf:about=\"\" "
           "xmlns:xmpNote=\"http://ns.adobe.com/xmp/note/\" xmpNote:HasExtendedXMP=\"" +
           digest + "\"/></rdf:RDF></x:xmpmeta>";
}

static QByteArray FindXmpPacket(const QByteArray& markerData) {
    return markerData.startsWith(XmpIdentifier) ? markerData.mid(XmpIdentifier.size()) : QByteArray();
}

// The size is checked as well, since JoinPieces reads the two numbers behind the digest without a
// check of its own.
static bool IsPieceOf(const QByteArray& digest, const QByteArray& marker) {
    return marker.startsWith(PieceIdentifier) && marker.size() >= PieceHeaderSize &&
           marker.mid(PieceIdentifier.size(), DigestSize) == digest;
}

// Returns the joined pieces with this digest; empty when some are missing.
static QByteArray JoinPieces(const QList<QByteArray>& markers, const QByteArray& digest) {
    // Sorted, so the markers may come in any order. Of two pieces with the same offset, the later
    // one counts.
    std::map<qsizetype, QByteArray> pieces; // by their offsets
    qsizetype size = 0;
    for (const QByteArray& marker : markers) {
        if (!IsPieceOf(digest, marker))
            continue;
        const char* numbers = marker.constData() + PieceIdentifier.size() + DigestSize;
        size = qFromBigEndian<uint32_t>(numbers);
        pieces[qFromBigEndian<uint32_t>(numbers + 4)] = marker.mid(PieceHeaderSize);
    }
    QByteArray joined;
    for (const auto& [offset, piece] : pieces) {
        // Each piece has to begin where the joined ones end, which rules out gaps and overlaps.
        // The comparison with the total size finds a missing last piece.
        if (offset != joined.size())
            return {};
        joined += piece;
    }
    return joined.size() == size ? joined : QByteArray();
}

static const QRegularExpression& NamedDigest() {
    static const QRegularExpression name(R"(\sxmpNote:HasExtendedXMP\s*=\s*["'](\w{32})["']|)"
                                         R"(<xmpNote:HasExtendedXMP>(\w{32})</xmpNote:HasExtendedXMP>)");
    return name;
}

static QByteArray DigestNamedIn(const QByteArray& packet) {
    if (!packet.contains("xmpNote:HasExtendedXMP")) // faster than the expression
        return {};
    const auto found = NamedDigest().match(QString::fromLatin1(packet));
    // At most one of the two groups has matched and the other is empty, so the sum is the digest
    // or nothing.
    return (found.captured(1) + found.captured(2)).toLatin1();
}

// Returns a packet that is stored completely in the pieces; empty when they only hold the rest of a shorter
// one.
static QByteArray PacketInPieces(const QList<QByteArray>& markers, const QByteArray& packet) {
    // A packet that names a digest but differs from PacketNaming's text has content of its own, so
    // the pieces can't replace it.
    const QByteArray digest = DigestNamedIn(packet);
    return !digest.isEmpty() && packet == PacketNaming(digest) ? JoinPieces(markers, digest) : QByteArray();
}

// Returns the namespaces that the start of a packet declares: the address of each prefix.
static std::map<QString, QString> NamespacesOf(const QByteArray& start) {
    static const QRegularExpression declaration(R"x(\sxmlns:([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)'))x");
    std::map<QString, QString> names;
    auto found = declaration.globalMatch(QString::fromLatin1(start));
    while (found.hasNext()) {
        const auto match = found.next();
        names[match.captured(1)] = match.captured(2) + match.captured(3);
    }
    return names;
}

// Namespaces declared in this part get lost when the descriptions are copied elsewhere; those
// declared inside a description go with it.
static QByteArray AroundDescriptions(const QByteArray& packet) {
    const qsizetype end = packet.indexOf("<rdf:Description");
    return end < 0 ? packet : packet.left(end);
}

static QByteArray DigestOf(const QByteArray& packet) {
    return QCryptographicHash::hash(packet, QCryptographicHash::Md5).toHex().toUpper();
}

static QList<QByteArray> PiecesOf(const QByteArray& packet) {
    const QByteArray start =
        PieceIdentifier.toByteArray() + DigestOf(packet) + TiffBytes(uint32_t(packet.size()), false);
    QList<QByteArray> pieces;
    // With the 75 bytes before it, a piece takes at most 65475 bytes, and a JPEG marker holds
    // 65533. A packet of 100000 bytes gives pieces of 65400 and 34600 bytes, at the offsets 0 and
    // 65400.
    constexpr qsizetype PieceSize = 65400;
    for (qsizetype at = 0; at < packet.size(); at += PieceSize)
        pieces += start + TiffBytes(uint32_t(at), false) + packet.mid(at, PieceSize);
    return pieces;
}

QByteArray RestOfXmpPacket(const TIOParams& params) {
    const QByteArray digest = DigestNamedIn(params.XMP_Info());
    return digest.isEmpty() ? digest : JoinPieces(params.JPEG_MarkerList().DataOfAll(jmAPP1), digest);
}

// The packet must already name a digest, which is exchanged here for that of the new rest.
void SetRestOfXmpPacket(TIOParams& params, const QByteArray& rest) {
    QByteArray packet = params.XMP_Info();
    params.SetXMP_Info(packet.replace(DigestNamedIn(packet), DigestOf(rest)));
    for (const QByteArray& piece : PiecesOf(rest)) // the writer drops the old ones
        params.JPEG_MarkerList().AddMarker(jmAPP1, piece);
}

QByteArray WholeXmpPacket(const TIOParams& params) {
    const QByteArray &packet = params.XMP_Info(), rest = RestOfXmpPacket(params);
    // Appends the descriptions of the rest to those of the packet, and declares the namespaces that they use.
    const qsizetype from = rest.indexOf("<rdf:Description"), to = rest.lastIndexOf("</rdf:RDF>");
    constexpr QByteArrayView Start = "<rdf:RDF", End = "</rdf:RDF>";
    // Without a complete rest, or without an RDF element to put it in, the packet is returned as
    // it is, and may still name a digest.
    if (from < 0 || to < from || packet.indexOf(Start) < 0 || packet.indexOf(End) < 0)
        return packet;
    // The whole packet mustn't name a digest any more, as it needs no pieces. Latin-1 maps each
    // byte to one character and back, so text in UTF-8 survives.
    QByteArray whole = QString::fromLatin1(packet).remove(NamedDigest()).toLatin1(), declarations;
    whole.insert(whole.lastIndexOf(End), rest.mid(from, to - from));
    const std::map<QString, QString> known = NamespacesOf(AroundDescriptions(packet));
    // A prefix that stands for different addresses in the two parts can't be declared once for
    // both, so the packet is then returned without its rest.
    for (const auto& [name, address] : NamespacesOf(AroundDescriptions(rest)))
        if (const auto found = known.find(name); found == known.end())
            declarations += " xmlns:" + name.toLatin1() + "=\"" + address.toLatin1() + '"';
        else if (found->second != address)
            return packet;
    return whole.insert(whole.indexOf(Start) + Start.size(), declarations);
}

QByteArray RightsToWrite(const TIOParams& params) {
    const QByteArray ofJpeg = RightsResources(params.JPEG_MarkerList().DataOfAll(jmAPP13));
    return ofJpeg.isEmpty() ? RightsResources(params.TIFF_PhotoshopImageResources) : ofJpeg;
}

static QByteArray FirstPacket(const QList<QByteArray>& markers) {
    for (const QByteArray& marker : markers)
        if (const QByteArray packet = FindXmpPacket(marker); !packet.isEmpty()) {
            const QByteArray whole = PacketInPieces(markers, packet);
            return whole.isEmpty() ? packet : whole;
        }
    return {};
}

void ReadXmpMarkers(const QList<QByteArray>& markers, TIOParams& params) {
    if (const QByteArray packet = FirstPacket(markers); !packet.isEmpty())
        params.SetXMP_Info(packet);
}

static bool FitsMarker(const QByteArray& packet) {
    return XmpIdentifier.size() + packet.size() <= LongestMarkerData;
}

// Gives no marker for an empty packet, one for a packet that fits, and otherwise a short packet
// that names the digest, followed by the pieces.
static QList<QByteArray> BuildXmpMarkers(const QByteArray& packet) {
    if (packet.isEmpty())
        return {};
    if (FitsMarker(packet))
        return {XmpIdentifier.toByteArray() + packet};
    return QList{XmpIdentifier.toByteArray() + PacketNaming(DigestOf(packet))} + PiecesOf(packet);
}

void SetXmpOrientation(QByteArray& packet, int orientation) {
    SetXmpProperty(packet, "tiff:Orientation", {QString::number(std::max(orientation, 1))});
}

// Puts the new packet where the first one was, and keeps the order of the markers that stay.
// `before` is the packet in the old markers and `now` the one to write; only when they differ do
// further packets need changes.
QList<QByteArray> ReplaceXmpMarkers(const QList<QByteArray>& markers, const TIOParams& params) {
    // Readers only know the pieces that a marker names, so a packet that must be cut is joined with its rest
    // first.
    const QByteArray before = FirstPacket(markers),
                     now = FitsMarker(params.XMP_Info()) ? params.XMP_Info() : WholeXmpPacket(params),
                     digest = DigestNamedIn(now);
    QList<QByteArray> fresh = BuildXmpMarkers(now), result;
    // The old pieces are dropped when their packet is, or when it names others now.
    const auto old = std::ranges::find_if(
        markers, [](const QByteArray& marker) { return marker.startsWith(XmpIdentifier); });
    // The old pieces still fit when the new packet takes one marker and names the same digest as
    // the old one, or when neither names any.
    const bool keepsPieces =
        fresh.size() == 1 && digest == (old == markers.end() ? QByteArray() : DigestNamedIn(*old));
    // Otherwise, pieces that the new packet names are fetched from the parameters, while the loop
    // below drops the old ones.
    if (!keepsPieces)
        std::ranges::copy_if(params.JPEG_MarkerList().DataOfAll(jmAPP1), std::back_inserter(fresh),
                             [&](const QByteArray& marker) { return IsPieceOf(digest, marker); });
    bool isFirst = true;
    for (const QByteArray& marker : markers) {
        QByteArray packet = FindXmpPacket(marker);
        if (packet.isEmpty()) {
            if (keepsPieces || !marker.startsWith(PieceIdentifier))
                result += marker;
        } else if (std::exchange(isFirst, false)) {
            // The new markers take the place of the first packet. The exchange empties `fresh`, so
            // the return adds something at the end only when there was no packet to replace.
            result += std::exchange(fresh, {});
        } else if (!now.isEmpty()) {
            // A second packet has properties of its own. It stays, but must not contradict the first one.
            if (before != now) {
                DropChangedTexts(packet, before, now);
                SetXmpOrientation(packet, params.EXIF_Orientation());
            }
            result += XmpIdentifier.toByteArray() + packet;
        }
    }
    return result + fresh;
}

QByteArray FitXmpPacket(QByteArray packet, TSize size, std::optional<int> orientation) {
    if (orientation)
        SetXmpOrientation(packet, *orientation);
    for (const char* property : {"tiff:ImageWidth", "exif:PixelXDimension"})
        SetXmpProperty(packet, property, {QString::number(size.Width)});
    for (const char* property : {"tiff:ImageLength", "exif:PixelYDimension"})
        SetXmpProperty(packet, property, {QString::number(size.Height)});
    SetXmpProperty(packet, "xmp:Thumbnails", {});
    return packet;
}

// Removes properties that contain a JPEG or PNG file in Base64, whatever their names: phones store the
// unedited photograph and its depth map there.
static QByteArray WithoutPictures(const QByteArray& packet) {
    if (!packet.contains("/9j/") && !packet.contains("iVBORw0KGgo")) // faster than the expression
        return packet;
    // The quantifiers are possessive, so a long picture isn't scanned again when its end doesn't
    // match. The back references demand the same quote, or a closing tag of the same name.
    static const QRegularExpression pictures(
        R"x(\s[\w:.-]++\s*=\s*(["'])\s*(?:/9j/|iVBORw0KGgo)[^"'<]*+\1|)x"
        R"x(<([\w:.-]++)(?:\s[^<>]*+)?>\s*(?:/9j/|iVBORw0KGgo)[^<]*+</\2\s*>)x");
    return QString::fromLatin1(packet).remove(pictures).toLatin1();
}

void DropOldPictures(TIOParams& params) {
    // An image editor shows the layers that it finds in this block instead of the picture.
    params.SetTIFF_PhotoshopImageSourceData(nullptr);
    params.TIFF_PhotoshopImageResources = WithoutThumbnailResource(params.TIFF_PhotoshopImageResources);

    // The joined packet is searched, as pictures may lie in the rest. It is stored only if one was
    // removed; otherwise the packet keeps its digest and its pieces.
    const QByteArray packet = WholeXmpPacket(params);
    if (const QByteArray rest = WithoutPictures(packet); rest != packet)
        params.SetXMP_Info(rest);

    // Cameras store a larger preview in their maker notes, and some in markers of their own.
    params.EXIF_Block = WithoutPreviews(params.EXIF_Block);
    params.EXIF_MakerNote().ChangeBytes(WithoutJpegs);
    TPXMarkerList& markers = params.JPEG_MarkerList();
    // These segments are handled together and taken out of the list, so the loop below doesn't
    // touch them. They are added again after it.
    const QList<QByteArray> resources = WithoutThumbnailResource(markers.DataOfAll(jmAPP13));
    markers.DeleteMarkerInstances(jmAPP13);
    // Runs backwards, as deleting a marker shifts those after it.
    for (int i = markers.Count() - 1; i >= 0; --i)
        if (IsThumbnailExtension(markers.GetMarkerData(i)))
            markers.DeleteMarker(i);
        else
            markers.SetMarker(i, markers.GetMarkerType(i), WithoutJpegs(markers.GetMarkerData(i)));
    for (const QByteArray& segment : resources)
        markers.AddMarker(jmAPP13, segment);

    // The IPTC records of news agencies contain a preview, with its format and version.
    TPXIPTCInfoList& records = params.IPTC_Info();
    // The index is looked up anew each time, as a deletion shifts the records and a data set may
    // occur repeatedly.
    for (const int dataSet : {200, 201, 202})
        while (records.IndexOf(2, dataSet) >= 0)
            records.DeleteItem(records.IndexOf(2, dataSet));
}

// Finds the properties that announce a film or a gain map after the picture.
static const QRegularExpression& Announcements() {
    // The three alternatives are an attribute, an element and a whole directory. An attribute is
    // matched with the space before it, so the others stay separated when it is removed, and
    // WithAnnouncementsOf can string the matches together.
    static const QRegularExpression announcements(QStringLiteral(
        R"(\s(?:GCamera:(?:MotionPhoto|MicroVideo)\w*|hdrgm:Version)\s*=\s*(?:"[^"]*"|'[^']*')|)"
        R"(<(GCamera:(?:MotionPhoto|MicroVideo)\w*|hdrgm:Version)>[^<]*</\1>\s*|)"
        R"(<Container:Directory[\s>](?:[^<]++|<(?!/?Container:Directory))*+</Container:Directory>\s*)"));
    return announcements;
}

QByteArray XmpOfPictureAlone(const QByteArray& packet) {
    const std::string_view text(packet.constData(), size_t(packet.size())); // searches faster than QByteArray
    const auto holds = [&](const char* prefix) { return text.find(prefix) != text.npos; };
    if (!holds("GCamera:") && !holds("hdrgm:") && !holds("Container:"))
        return packet;
    return QString::fromLatin1(packet).remove(Announcements()).toLatin1();
}

// `attributes` has to begin with a space unless it is empty, as it follows a quote directly. A
// packet that isn't empty but lacks the closing RDF tag stays as it is.
void AddXmpDescription(QByteArray& packet, const QByteArray& attributes, const QByteArray& elements) {
    if (packet.isEmpty())
        packet = "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\"><rdf:RDF "
                 "xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"></rdf:RDF></x:xmpmeta>";
    if (const qsizetype end = packet.lastIndexOf("</rdf:RDF>"); end >= 0)
        packet.insert(end,
                      "<rdf:Description rdf:about=\"\"" + attributes + '>' + elements + "</rdf:Description>");
}

QByteArray WithAnnouncementsOf(const QByteArray& old, QByteArray packet) {
    QByteArray attributes, elements;
    for (auto found = Announcements().globalMatch(QString::fromLatin1(old)); found.hasNext();) {
        const QByteArray text = found.next().captured().toLatin1();
        (text.startsWith('<') ? elements : attributes) += text;
    }
    // A packet that XmpOfPictureAlone would change has announcements of its own, which aren't
    // mixed with the old ones.
    if ((attributes + elements).isEmpty() || XmpOfPictureAlone(packet) != packet)
        return packet;
    // The new description declares the prefixes that it uses itself, since the packet may not know
    // them.
    for (const auto& [name, address] : NamespacesOf(old))
        if ((attributes + elements).contains(name.toLatin1() + ':'))
            attributes += " xmlns:" + name.toLatin1() + "=\"" + address.toLatin1() + '"';
    AddXmpDescription(packet, attributes, elements);
    return packet;
}

}
