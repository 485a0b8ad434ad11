// Sends all capabilities to the source before a scan, and reads them into the parameters.
#include "acquisition/scanners/twain_capabilities.h"
#include "acquisition/scanners/twain_log.h"
#include "acquisition/scanners/twain_run.h"

namespace pixolan {

// The units decide how a source reads and reports resolutions, sizes and frames, so this must come
// before them. Nothing is sent if the source uses inches already or doesn't report its units.
static void UseInches(TGrec& run) {
    TPXIntegerList units;
    if (GetUINT16asInteger(run, ICAP_UNITS, units) && units.CurrentValue() != TWUN_INCHES)
        SetOneUINT16Capability(run, ICAP_UNITS, TWUN_INCHES);
}

// Asks the source itself, since one may accept a value and still keep another. A capability that
// it doesn't report counts as not having the value.
static bool Has(TGrec& run, uint16_t code, int value) {
    TPXIntegerList list;
    return GetUINT16asInteger(run, code, list) && list.CurrentValue() == value;
}

// Memory transfer must be listed, accepted and then reported as current. On false, the caller
// falls back to native transfer.
static bool AgreeOnStrips(TGrec& run) {
    TPXIntegerList mechanisms;
    if (!GetUINT16asInteger(run, ICAP_XFERMECH, mechanisms) || mechanisms.IndexOf(TWSX_MEMORY) < 0)
        return false;
    TwainLogWrite("PXTW_SetCapabilities", "TWSX_MEMORY - ICAP_XFERMECH");
    return SetOneUINT16Capability(run, ICAP_XFERMECH, TWSX_MEMORY) && Has(run, ICAP_XFERMECH, TWSX_MEMORY);
}

// The four sides are left, top, right and bottom, in inches. Without an enabled frame, the whole
// page is sent, but only if the option asks for it and the capabilities are marked as valid,
// because the physical size comes from them.
static void SendFrame(TGrec& run, const TPXTWSourceCaps& caps) {
    const auto& sides = caps.fAcquireFrame;
    if (caps.fAcquireFrameEnabled.Value) {
        TwainLogWrite("PXTW_SetCapabilities", "SETACQUIREFRAME");
        SetAcquireFrame(run,
                        {QPointF(sides[0].Value, sides[1].Value), QPointF(sides[2].Value, sides[3].Value)});
    } else if (HasTwainOption(pxtcExplicitAcquireFrame) && run.TWParams->CapabilitiesValid()) {
        SetAcquireFrame(run, {0, 0, caps.fPhysicalWidth, caps.fPhysicalHeight});
    }
}

bool PXTW_SetCapabilities(TGrec& run) {
    // Compatibility mode negotiates nothing and relies on file transfer.
    if (run.TWParams->CompatibilityMode) {
        run.TransferMode = tmFile;
        return true;
    }
    TwainLogWrite(__func__, "begin");
    TPXTWSourceCaps& caps = run.TWParams->Capabilities();
    const bool isExplicit = HasTwainOption(pxtcExplicitlySetCapabilities);
    const auto sendNumbers = [&](uint16_t code, TPXDoubleList& list) {
        if (!list.Changed().IsEmpty())
            SetDoubleAsFIX32Capability(run, code, list);
    };
    const auto sendIntegers = [&](uint16_t code, TPXIntegerList& list) {
        if (!list.Changed().IsEmpty())
            SetIntegerAsUINT16Capability(run, code, list);
    };
    // A switch that is off is sent only if `IsWritten` or the option asks for it; otherwise the
    // source keeps its own setting.
    const auto sendSwitch = [&](uint16_t code, const TPXTWSetting<bool>& setting) {
        if (isExplicit || setting.Value || setting.IsWritten)
            SetOneBoolCapability(run, code, setting.Value);
    };

    // Types past RGB, such as palette or CMYK, are replaced by RGB.
    if (caps.fPixelType.CurrentValue() > TWPT_RGB)
        caps.fPixelType.SetCurrentValue(TWPT_RGB);
    // The bit depths that a source offers depend on its pixel type, so the type goes first. A
    // false result also rules out the transfer in strips below.
    bool suitsStrips = SetIntegerAsUINT16Capability(run, ICAP_PIXELTYPE, caps.fPixelType);
    sendIntegers(ICAP_BITDEPTH, caps.fBitDepth);
    UseInches(run);
    sendSwitch(ICAP_AUTOBRIGHT, caps.fAutoBright);
    sendNumbers(ICAP_BRIGHTNESS, caps.fBrightness);
    if (isExplicit || caps.fUndefinedImageSize)
        SetOneBoolCapability(run, ICAP_UNDEFINEDIMAGESIZE, true);
    sendNumbers(ICAP_CONTRAST, caps.fContrast);
    // The enumeration is one ahead of the source's codes: `ReadValues` turns code 0 into 1, and
    // here 1 is sent as 0 again.
    if (caps.fFilter.Value != pxtwUndefined)
        SetOneUINT16Capability(run, ICAP_FILTER, caps.fFilter.Value - 1);
    sendNumbers(ICAP_THRESHOLD, caps.fThreshold);
    sendNumbers(ICAP_ROTATION, caps.fRotation);
    // Asks for 0 as the darkest value. A source may keep the opposite, so it is asked afterwards,
    // and `BWToInvert` remembers the answer.
    SetOneUINT16Capability(run, ICAP_PIXELFLAVOR, TWPF_CHOCOLATE);
    run.BWToInvert = Has(run, ICAP_PIXELFLAVOR, TWPF_VANILLA);
    SetOneUINT16Capability(run, ICAP_COMPRESSION, TWCP_NONE);
    sendNumbers(ICAP_XRESOLUTION, caps.fXResolution);
    sendNumbers(ICAP_YRESOLUTION, caps.fYResolution);
    sendNumbers(ICAP_XSCALING, caps.fXScaling);
    sendNumbers(ICAP_YSCALING, caps.fYScaling);

    TPXIntegerList planes;
    GetUINT16asInteger(run, ICAP_PLANARCHUNKY, planes);
    // Colour strips need the three samples of a pixel side by side. Other pixel types have nothing
    // to interleave, so for them the layout doesn't matter.
    if (planes.CurrentValue() != TWPC_CHUNKY && suitsStrips && caps.fPixelType.CurrentValue() == TWPT_RGB)
        suitsStrips = SetOneUINT16Capability(run, ICAP_PLANARCHUNKY, TWPC_CHUNKY);
    // Only this run changes its mode, not the parameters. The transfer mechanism isn't even
    // negotiated if the pixel type or the colour layout has already ruled out strips.
    if (run.TransferMode == tmBuffered && !(suitsStrips && AgreeOnStrips(run)))
        run.TransferMode = tmNative;

    // Goes before the automatic feed, which depends on the feeder. It is sent even if off, so that
    // a feeder left on by an earlier use doesn't take the place of the flatbed.
    SetOneBoolCapability(run, CAP_FEEDERENABLED, caps.fFeederEnabled.Value);
    sendSwitch(CAP_AUTOFEED, caps.fAutoFeed);
    sendSwitch(ICAP_AUTOMATICDESKEW, caps.fAutoDeskew);
    sendSwitch(CAP_DOUBLEFEEDDETECTION, caps.fDoubleFeedDetection);
    sendSwitch(ICAP_AUTOMATICBORDERDETECTION, caps.fAutoBorderDetection);
    sendSwitch(ICAP_AUTOMATICCOLORENABLED, caps.fAutomaticColorEnabled);
    sendSwitch(ICAP_AUTOMATICROTATE, caps.fAutoRotate);
    // `NotSent` is also what `ReadValues` stores when the source lacks the capability, so such a
    // value isn't sent back. The -1 of highlight and shadow below works in the same way.
    if (caps.fAutoDiscardBlankPages.Value != caps.NotSent)
        SetOneINT32Capability(run, ICAP_AUTODISCARDBLANKPAGES, caps.fAutoDiscardBlankPages.Value);
    if (caps.fHighlight.Value != -1)
        SetOneDoubleAsFIX32Capability(run, ICAP_HIGHLIGHT, caps.fHighlight.Value);
    if (caps.fShadow.Value != -1)
        SetOneDoubleAsFIX32Capability(run, ICAP_SHADOW, caps.fShadow.Value);
    SetOneBoolCapability(run, CAP_AUTOSCAN, caps.fAutoScan.Value);
    if (caps.fAcceptedImages.Value != caps.NotSent)
        SetOneINT16Capability(run, CAP_XFERCOUNT, caps.fAcceptedImages.Value);
    sendIntegers(ICAP_SUPPORTEDSIZES, caps.fStandardSize);
    sendIntegers(ICAP_AUTOSIZE, caps.fAutoSize);
    sendIntegers(ICAP_ORIENTATION, caps.fOrientation);
    SetOneBoolCapability(run, CAP_INDICATORS, caps.fIndicators.Value);
    if (isExplicit || caps.fDuplexSupported)
        SetOneBoolCapability(run, CAP_DUPLEXENABLED, caps.fDuplexEnabled.Value);
    // The frame goes last, as a standard size or an orientation sent after it could replace it.
    SendFrame(run, caps);
    TwainLogWrite(__func__, "end");
    return true;
}

namespace {

// What reading the source does to a list that the program has changed.
enum class TOwnChanges : uint8_t { Forgotten, StillMarked, Untouched };

}

// `own` decides about lists with changes of the program. `Forgotten` reads them and clears the
// marks, `StillMarked` reads them but keeps the marks, so that the values are sent again at the
// next scan, and `Untouched` doesn't read them at all.
static void ReadLists(TGrec& run, TPXTWSourceCaps& caps, TOwnChanges own) {
    // If the source lacks a list, `otherwise` becomes its only item.
    const auto read = [&]<typename T>(uint16_t code, TPXNumberList<T>& list,
                                      std::optional<int> otherwise = {}) {
        // Taken before the list is filled, so that the marks at the end don't depend on what the
        // getters and `Add` do to them.
        const TPXListChanges changed = list.Changed();
        if (own == TOwnChanges::Untouched && !changed.IsEmpty())
            return;
        bool isRead = false;
        if constexpr (std::is_integral_v<T>)
            isRead = GetUINT16asInteger(run, code, list);
        else
            isRead = GetFix32asDouble(run, code, list);
        if (!isRead && otherwise)
            list.Add(*otherwise);
        list.SetChanged(own == TOwnChanges::StillMarked ? changed : TPXListChanges());
    };
    read(ICAP_XRESOLUTION, caps.fXResolution);
    read(ICAP_YRESOLUTION, caps.fYResolution);
    if (run.TWParams->CompatibilityMode)
        return;
    read(ICAP_XSCALING, caps.fXScaling, 1);
    read(ICAP_YSCALING, caps.fYScaling, 1);
    read(ICAP_CONTRAST, caps.fContrast);
    read(ICAP_BRIGHTNESS, caps.fBrightness);
    read(ICAP_THRESHOLD, caps.fThreshold);
    read(ICAP_ROTATION, caps.fRotation);
    read(ICAP_PIXELTYPE, caps.fPixelType);
    read(ICAP_BITDEPTH, caps.fBitDepth);
    read(ICAP_ORIENTATION, caps.fOrientation, 0);
    read(ICAP_SUPPORTEDSIZES, caps.fStandardSize);
    read(ICAP_AUTOSIZE, caps.fAutoSize);
}

// `sent` is true if the program's values went to the source just before this reading. A capability
// that the source lacks gets a neutral value: a switch is off, a physical size is 0, but
// indicators count as shown.
static void ReadValues(TGrec& run, TPXTWSourceCaps& caps, bool sent) {
    const auto isOn = [&](uint16_t code) { return GetOneBool(run, code).value_or(false); };
    caps.fGamma = GetOneFIX32asDouble(run, ICAP_GAMMA).value_or(2.2);
    caps.fPhysicalHeight = GetOneFIX32asDouble(run, ICAP_PHYSICALHEIGHT).value_or(0);
    caps.fPhysicalWidth = GetOneFIX32asDouble(run, ICAP_PHYSICALWIDTH).value_or(0);
    caps.fFeederEnabled.Report(isOn(CAP_FEEDERENABLED), sent);
    caps.fAutoFeed.Report(isOn(CAP_AUTOFEED), sent);
    caps.fDoubleFeedDetection.Report(isOn(CAP_DOUBLEFEEDDETECTION), sent);
    caps.fAutoDeskew.Report(isOn(ICAP_AUTOMATICDESKEW), sent);
    caps.fAutoBorderDetection.Report(isOn(ICAP_AUTOMATICBORDERDETECTION), sent);
    caps.fAutomaticColorEnabled.Report(isOn(ICAP_AUTOMATICCOLORENABLED), sent);
    caps.fAutoBright.Report(isOn(ICAP_AUTOBRIGHT), sent);
    caps.fAutoRotate.Report(isOn(ICAP_AUTOMATICROTATE), sent);
    caps.fAutoDiscardBlankPages.Report(GetOneINT32(run, ICAP_AUTODISCARDBLANKPAGES).value_or(caps.NotSent),
                                       sent);
    const std::optional<uint16_t> filter = GetOneUINT16(run, ICAP_FILTER);
    // The shifted code can reach `pxtwBlack` at most; a source code of that value or above counts
    // as undefined.
    caps.fFilter.Report(filter && *filter < pxtwBlack ? TPXTWFilter(*filter + 1) : pxtwUndefined, sent);
    caps.fHighlight.Report(GetOneFIX32asDouble(run, ICAP_HIGHLIGHT).value_or(-1), sent);
    caps.fShadow.Report(GetOneFIX32asDouble(run, ICAP_SHADOW).value_or(-1), sent);
    caps.fAutoScan.Report(isOn(CAP_AUTOSCAN), sent);
    caps.fDeviceOnline = isOn(CAP_DEVICEONLINE);
    caps.fAcceptedImages.Report(GetOneINT16(run, CAP_XFERCOUNT).value_or(caps.NotSent), sent);
    caps.fFeederLoaded = isOn(CAP_FEEDERLOADED);
    caps.fPaperDetectable = isOn(CAP_PAPERDETECTABLE);
    caps.fDuplexEnabled.Report(isOn(CAP_DUPLEXENABLED), sent);
    // The source answers 0 for no duplex, and 1 or 2 for duplex in one or two passes.
    caps.fDuplexSupported = GetOneUINT16(run, CAP_DUPLEX).value_or(0) != 0;
    caps.fIndicators.Report(GetOneBool(run, CAP_INDICATORS).value_or(true), sent);
}

static void ReadFrame(TGrec& run, TPXTWSourceCaps& caps, bool sent) {
    const bool isWanted = caps.fAcquireFrameEnabled.Value || HasTwainOption(pxtcExplicitAcquireFrame);
    const std::optional<QRectF> frame = isWanted ? GetAcquireFrame(run) : std::nullopt;
    if (!frame)
        return;
    for (size_t side = 0;
         const double inches : {frame->left(), frame->top(), frame->right(), frame->bottom()})
        caps.fAcquireFrame[side++].Report(inches, sent);
    const auto reaches = [](double edge, double end) { return std::abs(edge - end) < 0.01; };
    // On a page of 8.5 by 11 inches, a frame from 0, 0 to 8.495, 11 is the whole page, as 0.005 is
    // within the tolerance. One from 0, 0 to 8.5, 5.5 is not, and turns the frame on. A right edge
    // of 0, or a bottom edge of 0 at full width, counts as no limit.
    const bool isWholePage =
        frame->topLeft().isNull() &&
        (frame->right() == 0 || (reaches(frame->right(), caps.fPhysicalWidth) &&
                                 (frame->bottom() == 0 || reaches(frame->bottom(), caps.fPhysicalHeight))));
    if (!isWholePage)
        caps.fAcquireFrameEnabled.Report(true, sent);
}

void ReadUsersChoices(TGrec& run) {
    TPXTWSourceCaps& caps = run.TWParams->Capabilities();
    ReadLists(run, caps, TOwnChanges::Untouched);
    caps.fFeederEnabled.Report(GetOneBool(run, CAP_FEEDERENABLED).value_or(false), false);
    caps.fDuplexEnabled.Report(GetOneBool(run, CAP_DUPLEXENABLED).value_or(false), false);
}

bool TwainReadSourceCaps(TPXTwainParams& params, bool setFirst) {
    // `PXTW_OpenSource` looks up the selected name in this list, so it is filled before the run
    // begins.
    params.FillSourceList();
    const TTwainTurn turn;
    if (!turn)
        return false;
    if (params.CompatibilityMode)
        params.SetFileTransfer(true);
    // Declared after `turn` and so destroyed before it: the source is closed while other runs are
    // still kept out.
    TGrec run(params);
    if (!OpenSelectedSource(run))
        return false;
    if (setFirst)
        PXTW_SetCapabilities(run);
    // A plain read has sent nothing so far, so the units are settled here, before any resolution
    // or size is read.
    if (!params.CompatibilityMode)
        UseInches(run);
    ReadLists(run, params.Capabilities(), setFirst ? TOwnChanges::StillMarked : TOwnChanges::Forgotten);
    if (!params.CompatibilityMode) {
        // The physical size must be known before `ReadFrame`, which compares the frame with it.
        ReadValues(run, params.Capabilities(), setFirst);
        ReadFrame(run, params.Capabilities(), setFirst);
    }
    return true;
}

}
