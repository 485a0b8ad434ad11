// Types that the three acquisition APIs (TWAIN, WIA and DCIM) share.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include <QString>

#include "platform/graphics/graphics.h"
#include "platform/set.h"

class QWidget;

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXView;
class TPXWia;

enum TPXAcquireApi : uint8_t { pxaTwain, pxaWIA, pxaDCIM, pxaNone };
// An empty set means all three APIs.
using TPXAcquireApis = TSet<TPXAcquireApi, uint8_t>;

enum TPXAcquireDeviceType : uint8_t { pxadUnknown, pxadScanner, pxadCamera, pxadDrive, pxadDevice };

struct TPXAcquireSource {
    TPXAcquireApi Api = pxaNone;
    int Location = -1; // index in the list of that API
    QString Name;
    TPXAcquireDeviceType DeviceType = pxadUnknown;

    friend bool operator==(const TPXAcquireSource&, const TPXAcquireSource&) = default;
};

// Returns the text in which a choice is stored: "name||location||TWN||SCN". The name ends at the first "||".
QString AcquireSourceToStr(const TPXAcquireSource& source);
// Raises EPXException for a text of another form. An empty text gives an empty source.
TPXAcquireSource StrToAcquireSource(const QString& text);
bool IsAcquireSourceStr(const QString& text);

enum TPXAcquireOrientation : uint8_t { pxaoPortrait, pxaoLandscape, pxaoRotate90, pxaoRotate180 };
enum TPXAcquireRotation : uint8_t { pxarNone, pxar90CW, pxar180CW, pxar270CW };
enum TPXAcquirePixelType : uint8_t {
    pxapMonochrome,
    pxap8BitGrayScale,
    pxap16BitGrayScale,
    pxapFullColor,
    pxapFullColor16,
    pxapOther
};

// Receives each page. The bitmap is only lent for the call. A handler that points `params` to parameters of
// its own finds the page described in them afterwards.
using TPXMultiCallBack = std::function<void(TPXBitmap& bitmap, TIOParams*& params, int dpiX, int dpiY)>;

// The area to scan, as positions in inches from the corner of the bed.
class TPXAcquireFrame {
public:
    virtual ~TPXAcquireFrame() = default;

    // `side` is 0 to 3: left, top, right, bottom. For any other side the getter returns 0 and the setter does
    // nothing.
    virtual double AcquireFrame(int side) = 0;
    virtual void SetAcquireFrame(int side, double inches) = 0;

    double AcquireFrameLeft() { return AcquireFrame(0); }
    void SetAcquireFrameLeft(double inches) { SetAcquireFrame(0, inches); }
    double AcquireFrameTop() { return AcquireFrame(1); }
    void SetAcquireFrameTop(double inches) { SetAcquireFrame(1, inches); }
    double AcquireFrameRight() { return AcquireFrame(2); }
    void SetAcquireFrameRight(double inches) { SetAcquireFrame(2, inches); }
    double AcquireFrameBottom() { return AcquireFrame(3); }
    void SetAcquireFrameBottom(double inches) { SetAcquireFrame(3, inches); }
};

// The IO component, as its scanners and cameras see it.
class IPXAcquireOwner {
public:
    // The sender of progress reports.
    virtual void* Component() const = 0;
    virtual bool IsMultiImage() const = 0;
    // Null if there is no view, and on any thread but the GUI's.
    virtual TPXView* View() const = 0;
    virtual std::optional<TFont> DialogFont() const = 0;
    // Null unless the component is for single pictures.
    virtual TIOParams* Params() const = 0;
    virtual TPXWia& Wia() = 0;
    // Called when a source of an API is chosen, which makes that API the one in use.
    virtual void SelectApi(TPXAcquireApi api) = 0;

protected:
    ~IPXAcquireOwner() = default;
};

// Returns the window that dialogs must stay above. Both `owner` and the result may be null.
QWidget* OwnerWindow(const IPXAcquireOwner* owner);

// Replaces the picture in `destination` with a complete page.
void HandOverPage(TPXBitmap& page, TPXBitmap& destination);

}
