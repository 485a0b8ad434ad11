#include "processing/pixolanproc.h"

#include "bitmap/mask/mask.h"
#include "pictures.h"
#include "platform/controls/image_control.h"
#include "platform/files/streams.h"
#include "processing/component/processed_view.h"

namespace pixolan {

// What a view with three image layers and a selection would answer.
struct TFakeDocument {
    std::array<TPXBitmap, 3> Layers;
    std::array<int, 3> Places{}; // stands for the properties of the layers
    int Current = 0;
    bool IsSelected = false;
    TPXMask Mask;
    std::function<void(bool)> OnBitmapChange;

    TFakeDocument() {
        for (TPXBitmap& layer : Layers)
            layer.Allocate(16, 12, px24RGB, clWhite);
    }
    QByteArray Hash() {
        QByteArray hash;
        for (TPXBitmap& layer : Layers)
            hash += layer.GetHash(QCryptographicHash::Md5, 0, true);
        for (int place : Places)
            hash += QByteArray::number(place) + ',';
        return hash;
    }
    void Select(const TRect& rect) {
        Mask.AllocateBits(16, 12, 8);
        Mask.SetRectangle(rect, 255);
        IsSelected = true;
    }
};

class TFakeView : public TPXProcessedView {
public:
    explicit TFakeView(TFakeDocument& document) : fDocument(document) {}

    TPXView* View() override { return nullptr; }
    TPXBitmap* GetPXBitmap() override { return &fDocument.Layers[size_t(fDocument.Current)]; }
    void* SubscribeBitmapChange(std::function<void(bool)> handler) override {
        fDocument.OnBitmapChange = std::move(handler);
        return this;
    }
    void UnsubscribeBitmapChange(void*) override { fDocument.OnBitmapChange = {}; }
    void ImageEdited() override {}
    void UndoneOrRedone() override {}
    TColor Background() override { return clBlue; }
    void SetBackground(TColor) override {}
    bool Selected() override { return fDocument.IsSelected; }
    TPXMask* SelectionMask() override { return &fDocument.Mask; }
    bool HasLayers() override { return true; }
    int LayersCount() override { return 3; }
    int LayersCurrent() override { return fDocument.Current; }
    TPXBitmap* LayerBitmap(int index) override { return &fDocument.Layers[size_t(index)]; }
    void SaveLayerRecords(TStream& stream, bool) override { stream.WriteValue(fDocument.Places); }
    void LoadLayerRecords(TStream& stream) override {
        fDocument.Places = stream.ReadValue<std::array<int, 3>>();
    }

private:
    TFakeDocument& fDocument;
};

static std::unique_ptr<TPixolanProc> NewProc(TFakeDocument& document, int undoLimit) {
    auto proc = std::make_unique<TPixolanProc>();
    proc->AttachView(std::make_unique<TFakeView>(document));
    proc->SetAutoUndo(true);
    proc->SetUndoLimit(undoLimit);
    return proc;
}

TEST(Undo, EditsOfSeveralLayersAndKindsComeBackOneByOneAndTogether) {
    std::mt19937 random(4);
    TFakeDocument document;
    auto proc = NewProc(document, 300);
    std::vector<QByteArray> states{document.Hash()};
    for (int i = 0; i < 200; ++i) {
        document.Current = int(random() % 3);
        switch (random() % 4) {
        case 0:
            proc->Flip(random() % 2 ? fdHorizontal : fdVertical);
            break;
        case 1:
            proc->ImageResize(10 + int(random() % 20), 10 + int(random() % 20), pxhCenter, pxvTop,
                              int(random() % 256), random() & 0xFFFFFF);
            break;
        case 2:
            proc->SaveUndo("Move", pxuLayer);
            document.Places[random() % 3] = int(random());
            break;
        case 3:
            proc->SaveUndo("Draw", pxuImage);
            document.Layers[size_t(document.Current)].SetPixels(int(random() % 10), int(random() % 10),
                                                                {uint8_t(random()), 1, 2});
            break;
        }
        if (proc->UndoCount() == int(states.size()))
            states.push_back(document.Hash());
        else // a resize to the same size
            ASSERT_EQ(document.Hash(), states.back());
    }
    int last = int(states.size()) - 1;
    ASSERT_GT(last, 190);
    document.Current = 1;
    for (int at = last; at > 0; --at) {
        ASSERT_EQ(document.Hash(), states[size_t(at)]) << at;
        proc->Undo();
    }
    EXPECT_EQ(document.Hash(), states[0]);
    EXPECT_FALSE(proc->CanUndo());
    for (int at = 1; at <= last; ++at) {
        proc->Redo();
        ASSERT_EQ(document.Hash(), states[size_t(at)]) << at;
    }
    proc->UndoAt(last - 51);
    EXPECT_EQ(document.Hash(), states[50]);
    proc->RedoAt(99);
    EXPECT_EQ(document.Hash(), states[150]);
    EXPECT_EQ(proc->RedoCount(), last - 150);
}

TEST(Undo, LimitAndRefusedOperations) {
    TPXBitmap image(20, 10, clRed);
    TPixolanProc proc(image);
    proc.SetAutoUndo(true);
    proc.RotateAndCrop(10, pxrBilinear);
    EXPECT_EQ(proc.UndoCount(), 1);
    proc.Undo();
    EXPECT_TRUE(image.IsSize(20, 10)) << "one command is one step";

    proc.Flip(fdVertical);
    proc.Undo();
    image.SetPixelFormat(px8g);
    proc.SetAutoConvertFormat(false);
    EXPECT_EQ(proc.ConvertToBWThreshold(100), -1);
    proc.ConvertTo(2000, pxThreshold);
    proc.Crop(0, 0, 19, 9);
    EXPECT_EQ(proc.UndoCount(), 0);
    EXPECT_EQ(proc.RedoCount(), 1) << "what does nothing leaves the history alone";

    proc.SetUndoLimit(-5);
    proc.Flip(fdVertical);
    EXPECT_EQ(proc.UndoCount(), 0);
}

TEST(Undo, BringsARectangleBack) {
    TPXBitmap image(10, 10, clWhite);
    TPixolanProc proc(image);
    proc.SaveUndo();
    image.Fill(clBlack);
    proc.UndoRect(6, 7, 2, 3);
    EXPECT_EQ(image.Pixels(2, 3).ToColor(), clWhite);
    EXPECT_EQ(image.Pixels(6, 7).ToColor(), clWhite);
    EXPECT_EQ(image.Pixels(7, 7).ToColor(), clBlack);
    EXPECT_EQ(proc.UndoCount(), 1);
}

TEST(Operations, ChangeOnlyWhatIsSelected) {
    TFakeDocument document;
    document.Select({3, 4, 7, 9});
    auto proc = NewProc(document, 1);
    EXPECT_EQ(proc->SelectedRect(), (TRect{3, 4, 8, 10}));
    {
        auto operation = proc->BeginImageProcessing({px24RGB}, "Test", 1);
        ASSERT_TRUE(operation);
        EXPECT_TRUE(operation.Bitmap().IsSize(5, 6));
        EXPECT_EQ(operation.Region(), (TRect{0, 0, 5, 6}));
        operation.Bitmap().Fill(clRed);
        operation.Bitmap().AlphaFill(0);
        operation.Commit();
    }
    TPXBitmap& image = document.Layers[0];
    EXPECT_EQ(image.Pixels(3, 4).ToColor(), clRed);
    EXPECT_EQ(image.Pixels(7, 9).ToColor(), clRed);
    EXPECT_EQ(image.Pixels(8, 9).ToColor(), clWhite);
    EXPECT_EQ(image.Alpha(3, 4), 0);
    EXPECT_EQ(image.Alpha(2, 4), 255);

    // Making it opaque again counts as well.
    auto operation = proc->BeginImageProcessing({px24RGB}, "Test", 1);
    operation.Bitmap().AlphaFill(255);
    operation.Commit();
    EXPECT_EQ(image.Alpha(3, 4), 255);
}

TEST(Operations, EndWithTheirScope) {
    TPXBitmap image(10, 10, clWhite);
    TPixolanProc proc(image);
    try {
        auto operation = proc.BeginImageProcessing({}, "Test", 1);
        EXPECT_EQ(proc.ProgressTask(), pxtProcessing);
        throw 1;
    } catch (int) {
    }
    EXPECT_EQ(proc.ProgressTask(), pxtUnknown);
    proc.SetAttachedPXBitmap(nullptr);
    EXPECT_THROW(proc.BeginImageAnalysis({}), EPXException);
    EXPECT_FALSE(proc.PrepareProcBitmap({}, false));
}

TEST(Attachment, SurvivesWhatItWasAttachedTo) {
    TPixolanProc proc;
    auto document = std::make_unique<TFakeDocument>();
    proc.AttachView(std::make_unique<TFakeView>(*document));
    EXPECT_EQ(proc.Background(), clBlue);
    document->OnBitmapChange(true);
    document.reset();
    proc.ImageResize(5, 5, pxhLeft, pxvTop);
    EXPECT_TRUE(proc.AttachedPXBitmap()->IsSize(5, 5));

    auto control = std::make_unique<TImage>();
    control->Bitmap() = TBitmap(8, 6, pf24bit);
    proc.SetAttachedTImage(control.get());
    proc.Rotate(90);
    EXPECT_EQ(control->Bitmap().Width(), 6);
    control.reset();
    proc.ImageResize(7, 7, pxhLeft, pxvTop);
    EXPECT_TRUE(proc.AttachedPXBitmap()->IsSize(7, 7));
}

}
