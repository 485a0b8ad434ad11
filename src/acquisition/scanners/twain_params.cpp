/*
 * Keeps the settings of TWAIN scans between runs, and asks the scanner through short runs when it
 * needs to. The source list and the capabilities are caches, each with a flag that says whether it
 * is valid. The selected source is an index into the list, so listing anew has to find it again by
 * its name. Selecting another source, by index or by name, drops the capabilities of the previous
 * one and reads new ones, unless a run is going on.
 */
#include "acquisition/imscan.h"
#include "acquisition/pxtwain.h"
#include "acquisition/scanners/twain_capabilities.h"
#include "acquisition/scanners/twain_log.h"

namespace pixolan {

TPXTwainParams::TPXTwainParams(IPXAcquireOwner* owner) : fOwner(owner) {
    SetDefaultParams();
}

void TPXTwainParams::SetDefaultParams() {
    VisibleDialog = true;
    ShowSettingsOnly = CompatibilityMode = false;
    Language = TWLG_USERLOCALE;
    Country = TWCY_USA;
    ForgetLastError();
    fSourceListData.clear();
    fSelectedSource = 0;
    fSourceListDataValid = fCapabilitiesValid = false;
    fAppVersionInfo = fAppManufacturer = fAppProductFamily = fAppProductName = "n/a";
    fSourceSettings.Clear();
    fCapabilities = {};
    // These three begin switched on only if there is an owner and it takes several images. This
    // must follow the reset above, which would undo it.
    fCapabilities.fFeederEnabled = fCapabilities.fAutoFeed =
        fCapabilities.fDuplexEnabled = {fOwner && fOwner->IsMultiImage()};
}

// The target keeps its own owner and its own `TwainShared`.
void TPXTwainParams::Assign(const TPXTwainParams& source) {
    VisibleDialog = source.VisibleDialog;
    ShowSettingsOnly = source.ShowSettingsOnly;
    CompatibilityMode = source.CompatibilityMode;
    Language = source.Language;
    Country = source.Country;
    fSourceListData = source.fSourceListData;
    fSelectedSource = source.fSelectedSource;
    fSourceListDataValid = source.fSourceListDataValid;
    fAppVersionInfo = source.fAppVersionInfo;
    fAppManufacturer = source.fAppManufacturer;
    fAppProductFamily = source.fAppProductFamily;
    fAppProductName = source.fAppProductName;
    // The bytes are taken before `Clear`, so that assigning an object to itself doesn't lose them.
    const QByteArray settings = source.fSourceSettings.Bytes();
    fSourceSettings.Clear();
    fSourceSettings.WriteBytes(settings);
    fCapabilities = source.fCapabilities;
    fCapabilitiesValid = source.fCapabilitiesValid;
}

void TPXTwainParams::FreeResources() {
    TwainFreeShared(TwainShared);
}

QString TPXTwainParams::LogFile() {
    return TwainLogFile();
}

void TPXTwainParams::SetLogFile(const QString& fileName) {
    SetTwainLogFile(fileName);
}

void TPXTwainParams::FillSourceList() {
    // An empty list is never good enough: the search is repeated at each call until a scanner
    // turns up.
    if (fSourceListDataValid && !fSourceListData.empty())
        return;
    // The first scanner may have been found just now. Capabilities that were read without one don't apply to
    // it.
    fSourceListDataValid = TwainFillSourceList(fSourceListData, TwainShared);
    fCapabilitiesValid &= fSourceListData.empty();
}

// If the selected source was number 2 and is now number 1, the index follows it and the
// capabilities stay valid. If it is gone, the first source is selected and the capabilities must
// be read again.
void TPXTwainParams::ListSourcesAnew() {
    const QString selected = GetSourceName(fSelectedSource);
    // Saved because `FillSourceList` clears the flag as soon as it finds a scanner.
    const bool areCapabilitiesValid = fCapabilitiesValid;
    fSourceListDataValid = false;
    FillSourceList();
    const int index = SourceNameToIndex(selected);
    fSelectedSource = std::max(index, 0);
    fCapabilitiesValid = areCapabilitiesValid && index >= 0;
}

int TPXTwainParams::SourceCount() {
    FillSourceList();
    return int(fSourceListData.size());
}

QString TPXTwainParams::GetSourceName(int index) {
    return index < SourceCount() && index >= 0 ? fSourceListData[size_t(index)].ProductName : QString();
}

int TPXTwainParams::SourceNameToIndex(const QString& name) {
    for (int index = 0; index < SourceCount(); ++index)
        if (GetSourceName(index).compare(name, Qt::CaseInsensitive) == 0)
            return index;
    return -1;
}

// Falls back to the first source, and returns -1 if none is listed.
int TPXTwainParams::GetDefaultSource() {
    const int index = SourceNameToIndex(TwainGetDefaultSourceName(TwainShared));
    return index < 0 && SourceCount() > 0 ? 0 : index;
}

void TPXTwainParams::SetSelectedSource(int index) {
    if (fOwner)
        fOwner->SelectApi(pxaTwain);
    // Selecting the same source again keeps its capabilities, with the changes made to them. The
    // owner has been switched to TWAIN even so.
    if (index == fSelectedSource)
        return;
    fSelectedSource = index;
    fCapabilitiesValid = false;
    EnsureCapabilities();
}

// The shorter of the two names must begin the longer one, whatever the case. For "Scan", a listed
// "Scan 20" agrees in 4 characters and ranks 4, while a listed "Scan" ranks 5 and wins. Of equal
// ranks, the first is taken.
bool TPXTwainParams::SelectSourceByName(const QString& name) {
    int best = -1;
    qsizetype bestLength = 0;
    for (int index = 0; index < SourceCount(); ++index) {
        const QString listed = GetSourceName(index).trimmed();
        const qsizetype length = std::min(listed.size(), name.size());
        if (listed.left(length).compare(name.left(length), Qt::CaseInsensitive) != 0)
            continue;
        // An exact match beats any partial one.
        const qsizetype rank = listed.size() == name.size() ? length + 1 : length;
        if (rank > bestLength) {
            best = index;
            bestLength = rank;
        }
    }
    if (best >= 0)
        SetSelectedSource(best);
    return best >= 0;
}

void TPXTwainParams::EnsureCapabilities() {
    // The source can't be asked during a run, so the capabilities stay invalid until a later call.
    if (!fCapabilitiesValid && !IsTwainBusy())
        GetFromScanner();
}

bool TPXTwainParams::GetFromScanner() {
    const bool isRead = TwainReadSourceCaps(*this, false);
    // Set even after a failure, or `EnsureCapabilities` would try to open an absent scanner at
    // each use. It comes after the reading, since filling the source list on the way may clear it.
    fCapabilitiesValid = true;
    return isRead;
}

void TPXTwainParams::Update() {
    // What is sent depends partly on what the source has reported, such as its physical size and
    // duplex support, so that is read first if necessary.
    EnsureCapabilities();
    TwainReadSourceCaps(*this, true);
}

bool TPXTwainParams::IterateParams(QStringList& lines, bool skipUnavailable, int capability) {
    return TwainIterateCaps(&lines, *this, skipUnavailable, capability);
}

bool TPXTwainParams::IsCapabilitySupported(uint16_t capability) {
    return TwainIterateCaps(nullptr, *this, false, capability);
}

double TPXTwainParams::AcquireFrame(int side) {
    return side >= 0 && side < 4 ? Known().fAcquireFrame[size_t(side)].Value : 0;
}

// Sides 0 to 3 are left, top, right and bottom; any other is ignored. Writing a side doesn't
// enable the frame.
void TPXTwainParams::SetAcquireFrame(int side, double inches) {
    if (side >= 0 && side < 4)
        fCapabilities.fAcquireFrame[size_t(side)].Write(inches);
}

}
