// TPixolanProc: the effect editor.
#include "dialogs/previews.h"
#include "effects/effect_table.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/definitions/pixel_formats.h"
#include "io/pixolanio.h"
#include "layers/pxxLayers.h"
#include "processing/component/processed_view.h"
#include "processing/geometry/turning.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

constexpr QSize UsualFormSize(619, 462);
// Lets DoPreviews treat the four bounds alike: a bound of -1 is filled in from the last effect,
// and afterwards all four are copied back.
constexpr std::array DialogBounds{&TPXImageEffect::DialogLeft, &TPXImageEffect::DialogTop,
                                  &TPXImageEffect::DialogWidth, &TPXImageEffect::DialogHeight};

// Returns the bounds that the caller requests, or else those that are stored.
TPXSizeRect OpeningBounds(const TRect& asked, const TPXImageEffect& stored) {
    // One coordinate of 0 or more counts as a position, and the other is then raised to 0: Left 40
    // with Top -1 opens at 40, 0. Width and height are judged singly, so a caller can set one and
    // leave the other as stored.
    const bool placed = asked.Left >= 0 || asked.Top >= 0;
    return {placed ? std::max(asked.Left, 0) : stored.DialogLeft,
            placed ? std::max(asked.Top, 0) : stored.DialogTop,
            asked.Width() > 0 ? asked.Width() : stored.DialogWidth,
            asked.Height() > 0 ? asked.Height() : stored.DialogHeight};
}

// Returns the formats that the effect can work on; an empty set means any. Resizing and similar effects
// convert the picture themselves. Only after a rotation by a small angle may a format lack what the preview
// shows: two colours or a palette can't represent the soft edges, and greys can't represent coloured corners.
TPXPixelFormats FormatsFor(const TPXImageEffect& effect) {
    if (!TakesWholePicture(effect.Operation))
        return {px24RGB};
    if (effect.Operation != peRotate || QuarterTurnsOf(effect.Rotate_Angle) >= 0)
        return {};
    TPXPixelFormats formats{px8g, px16g, px32f, px24RGB, px32RGB, px48RGB, pxCMYK, pxCIELab};
    if (effect.Rotate_Quality == pxrNone)
        formats = formats + TPXPixelFormats{px1g, px8p};
    // Grey formats stay when the corners come out grey or transparent: 128, 128, 128 keeps them,
    // while 255, 0, 0 takes them out.
    const TRGB corners = ColorToTRGB(effect.Rotate_Background);
    const bool isGrey = corners.r == corners.g && corners.g == corners.b;
    return effect.Rotate_Transparent || isGrey ? formats : formats - GreyFormats;
}

// True for effects on size, shape or colours whose numbers the user hasn't changed.
bool LeavesPictureAsItIs(const TPXImageEffect& effect, TSize picture) {
    // Effects without a case count as a change, even with neutral numbers.
    switch (effect.Operation) {
    case peRotate:
        return QuarterTurnsOf(effect.Rotate_Angle) == 0 && !effect.Rotate_FlipHorizontal &&
               !effect.Rotate_FlipVertical;
    case peResize:
        // The resulting size decides, not the numbers entered, so any setting that leads back to
        // the picture's own size counts as unchanged.
        return ResizedSize(effect, picture) == picture;
    case peCrop:
        return CroppedRect(effect, picture) == TRect{0, 0, picture.Width, picture.Height};
    case peContrast:
        return effect.Contrast_Contrast == 0 && effect.Contrast_Brightness == 0;
    case peHSV:
        return effect.HSV_Hue == 0 && effect.HSV_Saturation == 0 && effect.HSV_Value == 0;
    case peHSL:
        return effect.HSL_Hue == 0 && effect.HSL_Saturation == 0 && effect.HSL_Luminosity == 0;
    case peRGB:
        return effect.RGB_Red == 0 && effect.RGB_Green == 0 && effect.RGB_Blue == 0;
    default:
        return false;
    }
}

// Returns nothing for an effect that keeps the size and shape of the picture.
TPixolanProc::TPlacing PlacingFor(const TPXImageEffect& effect, TSize picture) {
    switch (effect.Operation) {
    case peRotate:
        // The angle changes sign on the way: a Rotate_Angle of 30 is passed on as -30.
        return TPixolanProc::TurnedBy(
            {-effect.Rotate_Angle, effect.Rotate_FlipHorizontal, effect.Rotate_FlipVertical});
    case peResize:
        return TPixolanProc::Resized();
    case peCrop: {
        const TRect cut = CroppedRect(effect, picture);
        return TPixolanProc::FramedAt(TDPoint(cut.Left, cut.Top));
    }
    default:
        return {};
    }
}

}

bool TPixolanProc::DoPreviews(TPreviewEffects effects, bool resizeable, int formWidth, int formHeight,
                              int formLeft, int formTop) {
    IPDialogParams();
    // ShowPreviews writes the form's bounds into the effect before it checks whether this
    // component still exists, so the effect must not depend on the member alone.
    const std::shared_ptr<TPXImageEffect> effect = fIPDialogParams; // outlasts this component
    return ShowPreviews(effects, *effect, true, resizeable, Bounds(formLeft, formTop, formWidth, formHeight));
}

bool TPixolanProc::DoPreviews(TPreviewEffects effects, TPXImageEffect& target) {
    IPDialogParams();
    const std::shared_ptr<TPXImageEffect> last = fIPDialogParams;
    for (const auto bound : DialogBounds)
        if (target.*bound == -1)
            target.*bound = *last.*bound;
    const bool confirmed = ShowPreviews(effects, target, false, true, Bounds(-1, -1, -1, -1));
    // Also done after a cancel, so the place of the form carries over. Going through `last` avoids
    // the member, as the component may be gone by now.
    for (const auto bound : DialogBounds)
        *last.*bound = target.*bound;
    return confirmed;
}

// Both overloads of DoPreviews end here. With `apply` false, confirming only fills in `effect` and
// leaves the picture unprocessed. The result is false after a cancel, without a usable picture, or
// when the component or its view vanishes meanwhile.
bool TPixolanProc::ShowPreviews(TPreviewEffects effects, TPXImageEffect& effect, bool apply, bool resizeable,
                                const TRect& bounds) {
    CheckFree(this);
    if (!PrepareProcBitmap({}) || fPXBitmap->IsEmpty() || fPXBitmap->IsSize(1, 1)) {
        DoFinishWork();
        return false;
    }
    // The view may be destroyed while the form is open, and this component with it.
    const QPointer<TPixolanProc> alive(this);
    const QPointer view = dynamic_cast<TPixolanView*>(AttachedPixolan());
    // Tells a view that was destroyed from one that never existed, since `view` is null in both
    // cases.
    const bool hadView = view;
    const TSelection selection = GetReSel();
    TfPreviews form(*fPXBitmap, selection.Rect, selection.Active ? selection.Mask.get() : nullptr, view);
    // Layer 0 can also be shown together with the others, but only if the merged picture has
    // exactly the size of the bitmap.
    if (view && view->LayersCurrent() == 0 && view->LayersCount() > 1)
        if (const auto all = view->MergedStack(Background());
            all->Bitmap()->IsSize(fPXBitmap->Width(), fPXBitmap->Height()))
            form.SetPictureWithLayers(*all->Bitmap());
    const double pixelHeight = fView ? fView->PixelHeight() : 1;
    for (TPixolanView* half : {form.qznOrig, form.qznPrev}) {
        half->SetBackground(Background());
        TIOParams& shape = half->IO().Params(); // the resolution gives the shape of the pixels
        shape.SetExactDpi(100 * pixelHeight, 100);
        shape.TieResolutions(*fPXBitmap);
        if (view) {
            half->SetEnableAlphaChannel(view->EnableAlphaChannel());
            half->MouseWheelParams = view->MouseWheelParams;
        }
    }
    form.UseFont(fPreviewFontEnabled, fPreviewFont);
    form.PreviewsParams = fPreviewsParams;
    form.FiltersInitialDir = fFiltersInitialDir;
    form.Progress = {OwnProgress(), this};
    form.IPDialogParams = effect;
    form.SetPreviewEffects(effects);
    form.SetActiveTab(effect.Operation);
    TPXSizeRect place = OpeningBounds(bounds, effect);
    form.resize(UsualFormSize);
    form.KeepBoundsIn(place);
    if (!resizeable)
        form.setFixedSize(form.size());

    SetProgressTask(pxtProcessing);
    Fire(OnPreview, *this, form);
    const bool confirmed = form.ShowModal(view, pxfProcPreview);
    // Stored after a cancel too. Only `effect` and the local `place` are touched, because this
    // component may no longer exist until the check below has passed.
    effect.DialogLeft = place.Left;
    effect.DialogTop = place.Top;
    effect.DialogWidth = place.Width;
    effect.DialogHeight = place.Height;
    if (!alive || (hadView && !view))
        return false;
    if (confirmed) {
        fPreviewsParams = form.PreviewsParams;
        fPreviewsLog = form.OperationsLog();
        // Puts the form's settings into `effect`, which the test for an unchanged picture and the
        // choice of formats and placing read afterwards.
        form.ApplyTo(effect);
    }
    const TSize size{form.qznOrig->PXBitmap()->Width(), form.qznOrig->PXBitmap()->Height()};
    // Confirming without a change still returns true, although nothing is processed.
    if (!confirmed || !apply || LeavesPictureAsItIs(effect, size)) {
        DoFinishWork();
        return confirmed;
    }
    const TPXBusyCursor busy;
    if (fView)
        fView->EndEditing();
    const auto applyForm = [&](TPXBitmap& bitmap) {
        // FormatsFor names only px24RGB for effects that don't take the whole picture, so without
        // this exception a 48-bit picture would not pass the check as it is.
        if (bitmap.PixelFormat() != px48RGB) // which suits every effect
            bitmap.CheckFormat(FormatsFor(effect), fAutoConvertFormat);
        // Read again, since the selection above dates from before the form opened.
        const TSelection now = GetReSel();
        form.ApplyTo(bitmap, now.Rect, now.Active ? now.Mask.get() : nullptr);
    };
    // Rotating, resizing and cropping give a placing and go through ProcessAmongLayers; for other
    // effects it is empty, which counts as false here.
    if (const TPlacing place = PlacingFor(effect, size))
        ProcessAmongLayers(form.UndoCaption(), pxopUnknown, applyForm, place);
    else
        ProcessWholeImage({}, form.UndoCaption(), pxopUnknown, applyForm);
    return true;
}

}
