// A view without a window, for the processing component
#pragma once

#include "bitmap/mask/mask.h"
#include "platform/files/streams.h"
#include "processing/component/processed_view.h"
#include "processing/pixolanproc.h"

namespace pixolan {

// What a view with three image layers and a selection would return
struct TFakeDocument {
    std::array<TPXBitmap, 3> Layers;
    const std::array<QUuid, 3> Identities{QUuid::createUuid(), QUuid::createUuid(), QUuid::createUuid()};
    std::array<int, 3> Places{}; // stands for the properties of the layers
    // Index into Layers, from 0 to 2. The view uses it without a check.
    int Current = 0;
    int Edits = 0;            // number of edits that the view was told of
    int SavesWithoutRoom = 0; // how many of the next saves fail for lack of space
    bool IsSelected = false;
    TPXMask Mask;
    std::function<void(bool)> OnBitmapChange;

    TFakeDocument() {
        for (TPXBitmap& layer : Layers)
            layer.Allocate(16, 12, px24RGB, clWhite);
    }
    // Covers pixels and places, but not Current, Edits or the selection. The comma keeps
    // neighbours apart: 1, 23 and 12, 3 would otherwise both give 123.
    QByteArray Hash() {
        QByteArray hash;
        for (TPXBitmap& layer : Layers)
            hash += layer.GetHash(QCryptographicHash::Md5, 0, true);
        for (int place : Places)
            hash += QByteArray::number(place) + ',';
        return hash;
    }
    // The mask takes the size of the layer that is current now. A later change of Current leaves
    // it as it is.
    void Select(const TRect& rect) {
        Mask.AllocateBits(Layers[size_t(Current)].Width(), Layers[size_t(Current)].Height(), 8);
        Mask.SetRectangle(rect, 255);
        IsSelected = true;
    }
};

// Keeps no state of its own: its answers come from the document and its effects go there, where a
// test can set and inspect them. The document must outlive the view.
class TFakeView : public TPXProcessedView {
public:
    explicit TFakeView(TFakeDocument& document) : fDocument(document) {}

    TPXView* View() override { return nullptr; }
    TPXBitmap* GetPXBitmap() override { return &fDocument.Layers[size_t(fDocument.Current)]; }
    // There is room for one handler, and a new one replaces it. The returned pointer is just a
    // token, which UnsubscribeBitmapChange ignores.
    void* SubscribeBitmapChange(std::function<void(bool)> handler) override {
        fDocument.OnBitmapChange = std::move(handler);
        return this;
    }
    void UnsubscribeBitmapChange(void*) override { fDocument.OnBitmapChange = {}; }
    void ImageEdited() override { ++fDocument.Edits; }
    void UndoneOrRedone() override {}
    TColor Background() override { return clBlue; }
    void SetBackground(TColor) override {}
    bool Selected() override { return fDocument.IsSelected; }
    TPXMask* SelectionMask() override { return &fDocument.Mask; }
    bool HasLayers() override { return true; }
    int LayersCurrent() override { return fDocument.Current; }
    QUuid LayerIdentity(int index) override {
        return index < 3 ? fDocument.Identities[size_t(index)] : QUuid();
    }
    bool HasLayer(const QUuid& layer) override { return LayerBitmap(layer) != nullptr; }
    // An unknown or null identity gives nullptr, and HasLayer rests on that.
    TPXBitmap* LayerBitmap(const QUuid& layer) override {
        for (size_t i = 0; i < 3; ++i)
            if (fDocument.Identities[i] == layer)
                return &fDocument.Layers[i];
        return nullptr;
    }
    void Deselect() override { fDocument.IsSelected = false; }
    std::vector<TPoint> SelectionPolygon() override { return {}; }
    void SaveSelection(TStream&) override {}
    void LoadSelection(TStream&) override {}
    void SaveLayers(TStream&) override {}
    void LoadLayers(TStream&, int) override {}
    void SaveLayerRecords(TStream& stream) override {
        // With SavesWithoutRoom at 2, two saves throw before anything is written and the third
        // succeeds. The first comparison keeps the counter from going below zero.
        if (fDocument.SavesWithoutRoom > 0 && fDocument.SavesWithoutRoom-- > 0)
            throw std::bad_alloc();
        stream.WriteValue(fDocument.Places);
    }
    void LoadLayerRecords(TStream& stream, const std::function<void()>& loadMore) override {
        fDocument.Places = stream.ReadValue<std::array<int, 3>>();
        // The places are already replaced when loadMore runs. It may be empty.
        if (loadMore)
            loadMore();
    }

private:
    TFakeDocument& fDocument;
};

// The view handed over here refers to the document, so the document must outlive it.
inline std::unique_ptr<TPixolanProc> NewProc(TFakeDocument& document, int undoLimit) {
    auto proc = std::make_unique<TPixolanProc>();
    proc->AttachView(std::make_unique<TFakeView>(document));
    proc->SetAutoUndo(true);
    proc->SetUndoLimit(undoLimit);
    return proc;
}

}
