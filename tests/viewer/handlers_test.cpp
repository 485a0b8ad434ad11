// A handler may do anything: end its caller, load, undo, raise. Every event meets every such deed in every
// operation that fires it. The suite runs a part of the table; with PIXOLAN_ALL_HANDLERS=1, or the name of an
// event there, all of it or of that event is run, which is meant for the address sanitizer.
#include <random>

#include <QDir>
#include <QFileInfo>
#include <QTemporaryDir>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "io/pxmio.h"
#include "params/io_params.h"
#include "platform/controls/application.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "support/waiting.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// Two pictures that can be told apart by their sizes, a file of pages, one of layers and a drawing.
struct TFiles {
    TFiles() {
        TPXBitmap(90, 60, clRed).Write(Large());
        TPXBitmap(40, 30, clBlue).Write(Small());
        TPXMultiBitmap(50, 40, 4).SaveToFile(Pages());
        TPixolanView view;
        view.IO().LoadFromFile(Large(), true);
        view.LayersAdd(pxsEllipse, TRect{10, 10, 40, 40}, clNavy, 3, clAqua);
        view.IO().SaveToFileQZN(Layers(), false);
        TFileStream drawing(Drawing(), fmCreate);
        drawing.WriteBytes("<svg width='80' height='60'><rect width='20' height='20'/><circle r='9'/>"
                           "<line x2='30' y2='20' stroke='red'/></svg>");
    }
    QString Large() const { return Folder.filePath("large.png"); }
    QString Small() const { return Folder.filePath("small.png"); }
    QString Pages() const { return Folder.filePath("pages.tif"); }
    QString Layers() const { return Folder.filePath("layers.qzn"); }
    QString Drawing() const { return Folder.filePath("drawing.svg"); }
    QString Saved(const char* name) const { return Folder.filePath(name); }

    QTemporaryDir Folder;
};

const TFiles& Files() {
    static const auto* files = new TFiles;
    return *files;
}

void AddTile(TPixolanView& view, int side, TColor color) {
    TPXBitmap tile(side, side, color);
    view.LayersAdd(tile, side / 5, side / 5);
}

struct TBench {
    TBench() {
        View->resize(200, 150);
        View->Proc().SetAutoUndo(true);
        View->Proc().SetUndoLimit(5);
        View->SetLayerOptions(View->LayerOptions() +
                              TPXLayerOptions{loAllowMultiSelect, loAutoUndoChangesByCode});
        View->IO().LoadFromFile(Files().Large(), true);
        AddTile(*View, 50, clLime);
        View->LayersAdd(QStringLiteral("Words"), 14, clBlack, QString(), TFontStyles{}, 10, 10);
        AddTile(*View, 45, clYellow);
        View->Proc().Negative();
        View->show();
        IO->LoadFromFile(Files().Large(), true);
        MIO->SetAttachedPXMBitmap(List.get());
    }

    std::unique_ptr<TPixolanView> View = std::make_unique<TPixolanView>();
    std::unique_ptr<TPixolanIO> IO = std::make_unique<TPixolanIO>();
    std::unique_ptr<TPXMultiBitmap> List = std::make_unique<TPXMultiBitmap>(50, 40, 3);
    std::unique_ptr<TPixolanMIO> MIO = std::make_unique<TPixolanMIO>();
    std::function<void()> DestroyOwner; // of the event
};

// Events

struct TEvent {
    QString Name;
    std::function<void(TBench&, std::function<void()>)> Listen;
    bool IsPainting = false;
};

template <typename Event>
void Hear(Event& event, const std::function<void()>& deed) {
    event = [deed](auto&&...) { deed(); };
}

std::vector<TEvent> AllEvents() {
    std::vector<TEvent> events;
    const auto ofView = [&](const char* name, auto event, bool isPainting = false) {
        const auto listen = [event](TBench& bench, const std::function<void()>& deed) {
            bench.DestroyOwner = [&bench] { bench.View.reset(); };
            Hear((*bench.View).*event, deed);
        };
        events.push_back({name, listen, isPainting});
    };
    const auto ofViewSet = [&](const char* name, auto set) {
        const auto listen = [set](TBench& bench, const std::function<void()>& deed) {
            bench.DestroyOwner = [&bench] { bench.View.reset(); };
            ((*bench.View).*set)([deed](auto&&...) { deed(); });
        };
        events.push_back({name, listen});
    };
    const auto ofOther = [&](const char* name, auto owner, auto event) {
        const auto listen = [owner, event](TBench& bench, const std::function<void()>& deed) {
            bench.DestroyOwner = [&bench, owner] { (bench.*owner).reset(); };
            Hear((*(bench.*owner)).*event, deed);
        };
        events.push_back({name, listen});
    };
#define VIEW(Event, ...) ofView(#Event, &TPixolanView::Event __VA_OPT__(, ) __VA_ARGS__)
    VIEW(OnImageChange);
    VIEW(OnImageChangeEx);
    VIEW(OnBeforeLoadImage);
    VIEW(OnImageLoaded);
    VIEW(OnIONotify);
    VIEW(OnViewChange);
    VIEW(OnLayerNotify);
    VIEW(OnLayerNotifyEx);
    VIEW(OnNewLayer);
    VIEW(OnLayerSelectionChange);
    VIEW(OnLayerMoveSize);
    VIEW(OnSelectionChange);
    VIEW(OnSetCursor);
    VIEW(OnDrawBackground, true);
    VIEW(OnDrawLayer, true);
    VIEW(OnBeforeDrawLayer, true);
    VIEW(OnDrawBackBuffer, true);
    VIEW(OnDrawCanvas, true);
    VIEW(OnPaint, true);
#undef VIEW
    ofViewSet("OnProgress", &TPixolanView::SetOnProgress);
    ofViewSet("OnFinishWork", &TPixolanView::SetOnFinishWork);
    ofViewSet("OnSaveUndo", &TPixolanView::SetOnSaveUndo);
    ofViewSet("OnUndoRedo", &TPixolanView::SetOnUndoRedo);
    ofOther("IO.OnProgress", &TBench::IO, &TPixolanIO::OnProgress);
    ofOther("IO.OnFinishWork", &TBench::IO, &TPixolanIO::OnFinishWork);
    ofOther("List.OnChanged", &TBench::List, &TPXMultiBitmap::OnChanged);
    ofOther("List.OnImageLoaded", &TBench::List, &TPXMultiBitmap::OnImageLoaded);
    ofOther("List.OnProgress", &TBench::List, &TPXMultiBitmap::OnProgress);
    ofOther("MIO.OnProgress", &TBench::MIO, &TPixolanMIO::OnProgress);
    ofOther("MIO.OnFinishWork", &TBench::MIO, &TPixolanMIO::OnFinishWork);
    return events;
}

// What handlers do, and the operations that fire them

struct TStep {
    const char* Name;
    std::function<void(TBench&)> Run;
};

const std::vector<TStep>& Deeds() {
    static const std::vector<TStep> deeds{
        {"destroy the owner", [](TBench& b) { b.DestroyOwner(); }},
        {"destroy the view", [](TBench& b) { b.View.reset(); }},
        {"load another file",
         [](TBench& b) {
             b.View->IO().LoadFromFile(Files().Small(), true);
             b.IO->LoadFromFile(Files().Small(), true);
         }},
        {"clear the list", [](TBench& b) { b.List->Clear(); }},
        {"delete an image", [](TBench& b) { b.List->DeleteImage(0); }},
        {"remove a layer", [](TBench& b) { b.View->LayersRemove(b.View->LayersCount() - 1); }},
        {"clear the layers", [](TBench& b) { b.View->LayersClear(true); }},
        {"undo", [](TBench& b) { b.View->Proc().Undo(); }},
        {"work on the picture", [](TBench& b) { b.View->Proc().Resample(20, 15, rfLinear); }},
        {"raise", [](TBench&) { throw std::runtime_error("Handler"); }},
    };
    return deeds;
}

const std::vector<TStep>& Operations() {
    static const std::vector<TStep> operations{
        {"Negative", [](TBench& b) { b.View->Proc().Negative(); }},
        {"Blur", [](TBench& b) { b.View->Proc().Blur(3); }},
        {"Resample", [](TBench& b) { b.View->Proc().Resample(55, 45, rfLanczos3); }},
        {"Rotate", [](TBench& b) { b.View->Proc().Rotate(30, pxrFast); }},
        {"Undo", [](TBench& b) { b.View->Proc().Undo(); }},
        {"Undo and redo",
         [](TBench& b) {
             b.View->Proc().Undo();
             b.View->Proc().Redo();
         }},
        {"IO().LoadFromFile", [](TBench& b) { b.View->IO().LoadFromFile(Files().Large(), true); }},
        {"IO().SaveToFile", [](TBench& b) { b.View->IO().SaveToFile(Files().Saved("view.png"), 0); }},
        {"IO().LoadFromFileQZN", [](TBench& b) { b.View->IO().LoadFromFileQZN(Files().Layers(), false); }},
        {"IO().SaveToFileQZN",
         [](TBench& b) { b.View->IO().SaveToFileQZN(Files().Saved("view.qzn"), false); }},
        {"LayersImport", [](TBench& b) { b.View->LayersImport(Files().Drawing(), true); }},
        {"LayersMerge", [](TBench& b) { b.View->LayersMerge(TPXArrayOfInteger{}); }},
        {"LayersMergeAll", [](TBench& b) { b.View->LayersMergeAll(false); }},
        {"LayersGroup", [](TBench& b) { b.View->LayersGroup(false); }},
        {"LayersArrange", [](TBench& b) { b.View->LayersArrange(1, 3, false); }},
        {"LayersRemove", [](TBench& b) { b.View->LayersRemove(1); }},
        {"LayersAdd", [](TBench& b) { AddTile(*b.View, 20, clRed); }},
        {"ChangeResolution", [](TBench& b) { b.View->ChangeResolution(150, rfLinear); }},
        {"MoveContentTo",
         [](TBench& b) {
             TPixolanView other;
             b.View->MoveContentTo(other);
         }},
        {"LayersDrawTo",
         [](TBench& b) {
             TPXBitmap drawn;
             b.View->LayersDrawTo(drawn, true);
         }},
        {"Select", [](TBench& b) { b.View->Select(5, 5, 30, 20); }},
        {"SetZoom", [](TBench& b) { b.View->SetZoom(300); }},
        {"Repaint",
         [](TBench& b) {
             b.View->Update();
             b.View->Repaint();
         }},
        {"LoadFromFile", [](TBench& b) { b.IO->LoadFromFile(Files().Large(), true); }},
        {"SaveToFile", [](TBench& b) { b.IO->SaveToFile(Files().Saved("io.png"), 0); }},
        {"List.Rotate", [](TBench& b) { b.List->Rotate(1, 30); }},
        {"List.ResampleAll", [](TBench& b) { b.List->ResampleAll(20, 10, rfLinear); }},
        {"List.AppendImage", [](TBench& b) { b.List->AppendImage(TPXBitmap(9, 9, clRed)); }},
        {"List.SaveSnapshot",
         [](TBench& b) {
             TMemoryStream stream;
             b.List->SaveSnapshot(stream);
         }},
        {"List.LoadFromFile", [](TBench& b) { b.List->LoadFromFile(Files().Pages()); }},
        {"MIO.LoadFromFile", [](TBench& b) { b.MIO->LoadFromFile(Files().Pages()); }},
        {"MIO.SaveToFile", [](TBench& b) { b.MIO->SaveToFile(Files().Saved("list.tif")); }},
    };
    return operations;
}

// What is left must be whole.
void Check(TBench& bench) {
    if (bench.View) {
        TPixolanView& view = *bench.View;
        ASSERT_GE(view.LayersCount(), 1);
        ASSERT_TRUE(view.LayersCurrent() >= 0 && view.LayersCurrent() < view.LayersCount());
        view.SetLayersCurrent(0);
        view.Repaint();
        view.Proc().Negative();
        EXPECT_TRUE(view.IO().LoadFromFile(Files().Small(), true));
        EXPECT_EQ(view.PXBitmap()->Width(), 40);
        EXPECT_EQ(view.ProgressTask(), pxtUnknown);
    }
    if (bench.IO) {
        EXPECT_TRUE(bench.IO->LoadFromFile(Files().Small(), true));
        EXPECT_EQ(bench.IO->PXBitmap()->Width(), 40);
    }
    if (bench.List) {
        for (int idx = 0; idx < bench.List->Count(); ++idx)
            EXPECT_GT(bench.List->ImageWidth(idx), 0) << idx;
        bench.List->AppendImage(TPXBitmap(9, 9, clRed));
        EXPECT_EQ(bench.List->ImageWidth(bench.List->Count() - 1), 9);
    }
}

// The deed is done at the call with this number. False when it never came to that.
bool Meet(const TEvent& event, const TStep& deed, const TStep& operation, int call) {
    SCOPED_TRACE((event.Name + " in " + operation.Name + ", call " + QString::number(call) + ": " + deed.Name)
                     .toStdString());
    TBench bench;
    int calls = 0;
    event.Listen(bench, [&, done = &calls] {
        if ((*done)++ == call)
            deed.Run(bench);
    });
    try {
        operation.Run(bench);
    } catch (const EControlDestroyed&) {
    } catch (const std::exception&) {
    }
    const bool isDone = calls > call;
    calls = call + 1; // not again
    Check(bench);
    return isDone;
}

TEST(Handlers, MayDoAnythingInAnyOperation) {
    const QString wanted = qEnvironmentVariable("PIXOLAN_ALL_HANDLERS");
    SetExceptionViewer([](const QString&) {});
    std::mt19937 random(37);
    int met = 0;
    for (const TEvent& event : AllEvents())
        for (const TStep& operation : Operations())
            for (const TStep& deed : Deeds())
                for (int call = 0; call < 2; ++call) {
                    if (wanted.isEmpty() ? random() % 40 != 0 : wanted != "1" && wanted != event.Name)
                        continue;
                    // Qt goes on working with a widget that it has asked to paint.
                    const bool ends = QByteArray(deed.Name).startsWith("destroy");
                    if (event.IsPainting && ends)
                        continue;
                    met += Meet(event, deed, operation, call);
                    if (HasFatalFailure())
                        return;
                }
    EXPECT_GT(met, wanted.isEmpty() || wanted == "1" ? 20 : 0);
    QCoreApplication::processEvents();
    SetExceptionViewer({});
}

// The user opens another file in the progress window.
TEST(Handlers, CannotMixTwoPictures) {
    struct TCase {
        const char* Name;
        std::function<void(TPixolanView&)> Run;
        int Width;
        QString FileName;
    };
    const QString saved = Files().Saved("mixed.png");
    const TCase cases[] = {
        {"blur", [](TPixolanView& view) { view.Proc().Blur(3); }, 90, Files().Large()},
        {"save", [&](TPixolanView& view) { view.IO().SaveToFile(saved, 0); }, 90, saved},
        {"load", [](TPixolanView& view) { view.IO().LoadFromFile(Files().Pages(), true); }, 50,
         Files().Pages()},
    };
    for (const TCase& each : cases) {
        SCOPED_TRACE(each.Name);
        TPixolanView view;
        view.IO().LoadFromFile(Files().Large(), true);
        int refused = 0;
        view.SetOnProgress([&](void*, int percent) {
            if (percent == 100)
                return;
            try {
                view.IO().LoadFromFile(Files().Small(), true);
            } catch (const EPXException&) {
                ++refused;
            }
        });
        each.Run(view);
        EXPECT_GT(refused, 0);
        EXPECT_EQ(view.PXBitmap()->Width(), each.Width);
        EXPECT_EQ(view.IO().Params().Filename, each.FileName);
    }
}

// A second component of a view learns how its work ends, also when that was done on its own thread.
TEST(Handlers, OfAComponentHearOfItsBackgroundWork) {
    TPixolanView view;
    view.resize(100, 100);
    view.show();
    TPixolanIO io;
    io.SetAttachedPixolan(&view);
    io.AsyncMode = true;
    int ended = 0, reports = 0;
    io.OnFinishWork = [&](void* sender) { ended += sender == &io; };
    io.OnProgress = [&](void*, int) { ++reports; };
    io.LoadFromFile(Files().Large(), true);
    EXPECT_TRUE(WaitUntil([&] { return ended == 1; }));
    EXPECT_GT(reports, 0);
}

}
