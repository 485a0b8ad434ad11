// What the three ways to a scanner or camera have in common.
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
// Empty: all three.
using TPXAcquireApis = TSet<TPXAcquireApi, uint8_t>;

enum TPXAcquireDeviceType : uint8_t { pxadUnknown, pxadScanner, pxadCamera, pxadDrive, pxadDevice };

struct TPXAcquireSource {
    TPXAcquireApi Api = pxaNone;
    int Location = -1; // in the list of that API
    QString Name;
    TPXAcquireDeviceType DeviceType = pxadUnknown;

    friend bool operator==(const TPXAcquireSource&, const TPXAcquireSource&) = default;
};

// "name||location||TWN||SCN": how a choice is stored. The first "||" ends the name.
QString AcquireSourceToStr(const TPXAcquireSource& source);
// Raises EPXException for a text of another form, except an empty one.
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

// Gets each page, whose bitmap is lent for the call. Who points `params` to parameters of his own finds the
// page described in them afterwards.
using TPXMultiCallBack = std::function<void(TPXBitmap& bitmap, TIOParams*& params, int dpiX, int dpiY)>;

// The area to scan, as positions in inches from the corner of the bed.
class TPXAcquireFrame {
public:
    virtual ~TPXAcquireFrame() = default;

    // 0 to 3: left, top, right, bottom. Any other side reads 0 and takes nothing.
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
    // What progress reports name as their sender.
    virtual void* Component() const = 0;
    virtual bool IsMultiImage() const = 0;
    // Null without one, and on any thread but the GUI's.
    virtual TPXView* View() const = 0;
    virtual std::optional<TFont> DialogFont() const = 0;
    // Those of a component for single pictures.
    virtual TIOParams* Params() const = 0;
    virtual TPXWia& Wia() = 0;
    // Choosing a source in one API makes that the one in use.
    virtual void SelectApi(TPXAcquireApi api) = 0;

protected:
    ~IPXAcquireOwner() = default;
};

// Above which dialogs stand. Both may be null.
QWidget* OwnerWindow(const IPXAcquireOwner* owner);

// A page that has arrived whole takes the place of a picture.
void HandOverPage(TPXBitmap& page, TPXBitmap& destination);

}
