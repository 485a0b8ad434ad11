/*
 * Turns a chosen device into a line of text and back, and holds two small helpers for dialogs and
 * finished pages. The text ends in two codes of fixed length, so it is taken apart from its end,
 * and only the rest is searched for the name and the location.
 */
#include "acquisition/front/acquire_types.h"

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/errors.h"
#include "viewer/pxview.h"

namespace pixolan {

// Indexed by the ordinals of the enumerations.
static constexpr const char* ApiCodes[] = {"TWN", "WIA", "DCM", "---"};
static constexpr const char* DeviceCodes[] = {"---", "SCN", "CAM", "DRV", "DEV"};
static constexpr int CodesLength = 10; // "||TWN||SCN"

// The position in the table becomes the value of the enumeration, so both must keep the same
// order. Case doesn't matter.
template <typename E>
static E Decode(std::span<const char* const> codes, const QString& code, E otherwise) {
    const auto found = std::ranges::find(codes, code.toUpper());
    return found == codes.end() ? otherwise : E(found - codes.begin());
}

QString AcquireSourceToStr(const TPXAcquireSource& source) {
    return QStringList{source.Name, QString::number(source.Location), ApiCodes[source.Api],
                       DeviceCodes[source.DeviceType]}
        .join("||");
}

TPXAcquireSource StrToAcquireSource(const QString& text) {
    if (text.isEmpty())
        return {};
    // "Flatbed||2||TWN||SCN" leaves "Flatbed||2" here, which is split at 7 into the name and the
    // location 2.
    const QString head = text.left(std::max<qsizetype>(text.size() - CodesLength, 0));
    const qsizetype split = head.indexOf("||");
    const TPXAcquireApi api = Decode(ApiCodes, text.right(8).left(3), pxaNone);
    bool isNumber = false;
    const int location = head.mid(split + 2).toInt(&isNumber);
    if (split < 0 || (api != pxaNone && !isNumber))
        throw EPXException("Invalid Raw Device String");
    if (api == pxaNone)
        return {};
    return {api, location, head.left(split), Decode(DeviceCodes, text.right(3), pxadUnknown)};
}

bool IsAcquireSourceStr(const QString& text) {
    // Tests only the length and the separators, not the codes or the location, so
    // StrToAcquireSource may still raise an exception.
    return text.size() >= CodesLength + 2 && text.right(5).startsWith("||") &&
           text.right(CodesLength).startsWith("||");
}

QWidget* OwnerWindow(const IPXAcquireOwner* owner) {
    return owner ? owner->View() : nullptr;
}

void HandOverPage(TPXBitmap& page, TPXBitmap& destination) {
    if (destination.EncapsulatedFromTBitmap())
        destination.AssignEx(page, false);
    else
        page.SwitchTo(destination);
}

}
