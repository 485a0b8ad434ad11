// A thumbnail view without a window, which has only a list and a selection
#pragma once

#include "io/multi/attached_mview.h"
#include "platform/graphics/graphics.h"

// Passes what the component asks for on to List, and answers questions about a window with fixed
// values. Tests set the public members directly and read them afterwards.
class TFakeMView : public pixolan::TPXAttachedMView {
public:
    // Tells the attached component that the view goes away, unless it has unsubscribed before.
    ~TFakeMView() override {
        if (fOnDestroying)
            fOnDestroying();
    }

    pixolan::TPXMultiBitmap List;
    std::vector<int> Selection;
    int PaintLocks = 0;
    pixolan::TFont Font;

    pixolan::TPXCustomMultiBitmap& PXMBitmap() override { return List; }
    // There is room for one handler, and a second one would replace it. Its address serves as the
    // token, which UnsubscribeDestroying ignores.
    void* SubscribeDestroying(std::function<void()> handler) override { return &(fOnDestroying = handler); }
    void UnsubscribeDestroying(void*) override { fOnDestroying = nullptr; }
    // The last one in Selection counts as the selected image, so {4, 1} gives 1. Without a
    // selection it is -1.
    int SelectedImage() const override { return Selection.empty() ? -1 : Selection.back(); }
    std::vector<int> MultiSelectedImagesList() const override { return Selection; }
    int SingleVisibleFrame() const override { return -1; }
    bool SelectsOnAdd() const override { return true; }
    void InsertImageEx(int idx, bool select) override {
        List.InsertImage(idx);
        // Selecting the new image drops the former selection.
        if (select)
            Selection = {idx};
    }
    void DeleteImage(int idx) override { List.DeleteImage(idx); }
    void SetPXBitmapEx(int idx, const pixolan::TPXBitmap& bitmap) override { List.SetImage(idx, bitmap); }
    bool SetImageFromFile(int idx, const QString& name, int index, pixolan::TIOFileType type) override {
        return List.SetImage(idx, name, index, type);
    }
    bool SetImageFromStream(int idx, pixolan::TStream& stream, int index,
                            pixolan::TIOFileType type) override {
        return List.SetImage(idx, stream, index, type);
    }
    void SetImageFileName(int idx, const QString& name) override { List.SetImageFileName(idx, name); }
    void CopyToPXBitmap(int idx, pixolan::TPXBitmap& bitmap, bool) override {
        List.CopyToPXBitmap(idx, bitmap);
    }
    pixolan::TPXBitmap* GetTPXBitmap(int idx, bool) override { return List.GetTPXBitmap(idx); }
    void ReleaseBitmap(int idx, bool saveChanges) override { List.ReleaseBitmap(idx, saveChanges); }
    void LockPaint() override { ++PaintLocks; }
    // Returns the locks that remain. PaintLocks is 0 again when each LockPaint has had its
    // counterpart.
    int UnlockPaint() override { return --PaintLocks; }
    void SetProgressTask(pixolan::TPXTask) override {}
    void DoImageLoaded(int) override {}
    void UpdateAfterIO() override {}
    int ThumbWidth() const override { return 100; }
    int ThumbHeight() const override { return 100; }
    const pixolan::TFont& TextFont(pixolan::TPXTextPos) const override { return Font; }
    pixolan::TPXShortenSide TextTruncSide() const override { return pixolan::pxshEnd; }
    // Only the bottom has a text, the one stored with the image. All other positions are empty.
    QString GetDefaultText(int idx, pixolan::TPXTextPos position) override {
        return position == pixolan::pxtpBottom ? List.GetImageInfo(idx)->BottomText : QString();
    }

private:
    std::function<void()> fOnDestroying;
};
