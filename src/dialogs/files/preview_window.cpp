/*
 * Shows a bitmap, or the current image of a multi-image view, in a modal form whose viewer can
 * scroll and zoom but not edit. The form takes its size from the options or, where these give
 * none, from the picture, and fits it to the monitor. Both public functions check their argument,
 * build the form on the stack and return when the user has closed it.
 */
#include "dialogs/files/preview_window.h"

#include <QHBoxLayout>

#include "dialogs/forms/dialog_form.h"
#include "dialogs/forms/preview_view.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxxThemes.h"
#include "multiview/pxmview.h"
#include "platform/desktop/windows.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

constexpr int SmallestSide = 200;

class TPreviewForm : public TPXDialogForm {
public:
    // `usual` is the size in screen pixels for the sides that the options don't specify.
    TPreviewForm(const TPXPreviewFormOptions& options, const QString& usualCaption, TSize usual,
                 TPXVButtons buttons) {
        setObjectName("FM1");
        setWindowFlag(Qt::WindowMaximizeButtonHint);
        setWindowTitle(options.Caption.isEmpty() ? usualCaption : options.Caption);
        auto* layout = new QHBoxLayout(this);
        layout->setContentsMargins({});
        layout->addWidget(&View);

        const TPXGlobalSettings& settings = PXGlobalSettings();
        View.setObjectName("PXV");
        View.SetCursor(crDefault);
        View.SetMouseInteractGeneral({miScroll, miDblClickZoom});
        ForbidEditing(View);
        UsePreviewBackground(View);
        View.SetAutoShrink(options.AutoShrink);
        View.SetAutoStretch(options.AutoStretch);
        View.PopupMenus = {pxvViewing};
        View.SetZoomFilter(settings.DefaultPreviewsZoomFilter());
        // The zoom may have changed with the view, so the filter is chosen anew at every change.
        View.OnViewChange = [view = &View](TPXView&, int) { SetFilterForZoom(*view, view->Zoom()); };

        // Converts screen pixels to Qt's units and adds the border on both sides. At a device
        // pixel ratio of 2 with a border of 3, a picture 1001 pixels wide needs 501 + 6 = 507. A
        // size from the options is used as it is.
        const auto side = [&](int wanted, int picture, int border) {
            return wanted > 0 ? wanted
                              : RoundCoordinate(std::ceil(picture / devicePixelRatioF()) + 2.0 * border);
        };
        const QSize wanted(side(options.Width, usual.Width, settings.BorderX()),
                           side(options.Height, usual.Height, settings.BorderY()));
        const TRect monitor = GetMonitorArea();
        // On a monitor 1920 wide, a wanted width of 3000 becomes 1536 and one of 50 becomes 200.
        // The minimum is applied last, so it wins on a very small monitor.
        resize(wanted.boundedTo(monitor.ToQt().size() * 0.8).expandedTo({SmallestSide, SmallestSide}));
        CenterWindowInRect(*this, monitor);
        if (options.Maximized)
            setWindowState(Qt::WindowMaximized);
        if (options.ShowButtons && wanted.width() > SmallestSide && wanted.height() > SmallestSide)
            View.SetShowButtons(buttons + TPXVButtons{pxbtZoomIn, pxbtZoomOut});
    }

    // Created before the constructor's body runs, which sets it up. Adding it to the layout makes
    // it a child of the form, which deletes it.
    TPixolanView& View = *new TPixolanView;
};

}

void UsePreviewBackground(TPXView& view) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    view.SetChessboardStyle(12);
    view.SetBackground(GetThemedColor(view.palette(), tcrPanel, settings.PreviewImageBackgroundColor()));
    view.SetBackgroundStyle(settings.PreviewImageBackgroundStyle());
}

void ShowBitmapPreviewForm(const TPXBitmap* bitmap, const TPXPreviewFormOptions& options) {
    if (!bitmap)
        throw EPXException(QStringLiteral("Bitmap is invalid"));
    const QString name = ExtractFileName(bitmap->Filename());
    TPreviewForm form(options, name.isEmpty() ? LookupMsgWord(PXMsg_Preview) : name,
                      {bitmap->Width(), bitmap->Height()}, {});
    form.View.Assign(*bitmap);
    form.exec();
}

void ShowMViewPreviewForm(TPixolanMView* view, const TPXPreviewFormOptions& options) {
    if (!view)
        throw EPXException(QStringLiteral("PixolanMView is invalid"));
    // Without a selected or visible image the index is negative, which is refused before anything
    // asks for its size.
    const int current = view->DisplayMode() == mdSingle ? view->VisibleFrame() : view->SelectedImage();
    if (current < 0)
        throw EPXException(QStringLiteral("Bitmap is invalid"));
    // The size of a thumbnail says nothing about the size of its picture.
    const TSize usual = view->StoreType() == pxtNormal
                            ? TSize{view->ImageWidth(current), view->ImageHeight(current)}
                            : TSize{INT32_MAX, INT32_MAX};
    // For thumbnails, the huge usual size leaves the form at its limit of four fifths of the
    // monitor, unless the options give a size.
    TPreviewForm form(options, LookupMsgWord(PXMsg_Preview), usual, {pxbtPrevious, pxbtNext});
    view->WithPixolanView(form.View, [&] { form.exec(); });
}

}
