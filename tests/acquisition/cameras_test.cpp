/*
 * Runs the classes that import pictures against a folder posing as a camera, and checks what
 * arrives, what stays on the device and what the user is told. Each Cameras test starts with two
 * pictures of the same name in different folders; their widths, 11 and 12, tell them apart
 * afterwards. The cameras refer to the fixture's Faults, so a test can change them between two
 * imports. Messages are read from the open box, or by handlers that are installed before the
 * dialog appears. Held devices and webcams are simulated separately.
 */
#include <fcntl.h>
#include <sys/stat.h>

#include <QApplication>
#include <QLabel>
#include <QListWidget>
#include <QMessageBox>
#include <QThread>

#include <gtest/gtest.h>

#include "acquisition/pxwia.h"
#include "acquisition/pxxDCIM.h"
#include "dialogs/hand.h"
#include "io/pxmio.h"
#include "platform/portable/folder_device.h"
#include "test_scanner.h"
#include "video_bench.h"

using namespace pixolan;

namespace {

struct TCameraFaults {
    QString BreaksOffIn; // part of a file name; only the first half of the file arrives, without an error
    QString HidesFolder; // ID of the folder
    bool TakesNothing = false;
    bool TakesRubbish = false;
    std::function<void()> WhileReading = {}; // called before each block
};

// A folder that acts as a camera: it can take pictures, and fail.
class TTestCamera : public IPortableDevice {
public:
    // Keeps a reference to the faults, not a copy: they have to outlive the camera, and changes to
    // them act on one that is already open.
    TTestCamera(const QString& folder, const TCameraFaults& faults)
        : fFolder(folder), fFaults(faults), fCard(OpenFolderDevice(folder, "Card")) {}

    TDeviceAbilities Abilities() override { return {true, true, true}; }
    TDeviceObject Object(const QString& id) override { return fCard->Object(id); }
    std::vector<TDeviceObject> Children(const QString& id) override {
        // Without the second condition, a camera without this fault would refuse an empty ID, as
        // HidesFolder is empty by default.
        if (id == fFaults.HidesFolder && !id.isEmpty())
            throw EDeviceError(EIO);
        return fCard->Children(id);
    }
    void Read(const QString& id, const TSink& sink) override {
        // Each ID contains the empty string, so without the first condition every file would break
        // off by default.
        const bool breaksOff = !fFaults.BreaksOffIn.isEmpty() && id.contains(fFaults.BreaksOffIn);
        fCard->Read(id, [&](const uint8_t* bytes, int64_t count) {
            if (fFaults.WhileReading)
                fFaults.WhileReading();
            sink(bytes, breaksOff ? count / 2 : count);
        });
    }
    QByteArray Thumbnail(const QString&) override { return {}; }
    void Write(const QString& id, const QString& name, TFileStream& source) override {
        fCard->Write(id, name, source);
    }
    void MakeFolder(const QString& id, const QString& name) override { fCard->MakeFolder(id, name); }
    void Delete(const QString& id, bool withContents) override { fCard->Delete(id, withContents); }
    void Cancel() override {}
    // Writes into the folder directly, past the card. The width 77 distinguishes the new picture
    // from the old ones. An empty ID means that none was taken.
    QString TakePicture() override {
        const QString id = "/DCIM/100/A_NEW.JPG";
        if (fFaults.TakesNothing)
            return {};
        fFaults.TakesRubbish ? PutFile(fFolder + id, "rubbish") : PutPicture(fFolder + id, 77);
        return id;
    }
    QString WaitForNewFile(int) override { return {}; }

private:
    QString fFolder;
    const TCameraFaults& fFaults;
    std::unique_ptr<IPortableDevice> fCard;
};

class Cameras : public testing::Test {
protected:
    void SetUp() override {
        UseSimulatedScanners();
        PutPicture(Card.filePath(Old[0]), 11);
        PutPicture(Card.filePath(Old[1]), 12);
    }

    // Lets a pending message box open, then returns its text and deletes it, so that the next call
    // doesn't find it again. Returns an empty text if no box is open.
    static QString TakeMessage() {
        QCoreApplication::processEvents();
        const std::unique_ptr<QMessageBox> box(qobject_cast<QMessageBox*>(QApplication::activeModalWidget()));
        return box ? box->text() : QString();
    }

    // In the order in which FilesBelow() lists them, as tests compare the two.
    const QStringList Old{"DCIM/100/IMG_0001.JPG", "DCIM/101/IMG_0001.JPG"};
    QTemporaryDir Card;
    QTemporaryDir Home;
    TCameraFaults Faults;
    // Declared last so that it is destroyed first: its function uses Card and Faults. Each call
    // creates another camera for the same folder.
    TAddedDevice Device{{.Id = MakeDeviceId({"test"}), .Name = "Test Camera", .Kind = TDeviceKind::Camera},
                        [this] { return std::make_unique<TTestCamera>(Card.path(), Faults); }};
};

}

TEST_F(Cameras, EqualNamesBothSurviveAMove) {
    const QByteArray second = ReadFile(Card.filePath(Old[1]));
    // Occupies the name, so the two pictures from the card have to become (2) and (3).
    PutFile(Home.filePath("IMG_0001.JPG"), "last year's");
    // Backslashes are ordinary characters in a file name here. The film must arrive as film.MP4 in
    // the target folder, not two folders above it.
    PutFile(Card.filePath("DCIM/101/..\\..\\film.MP4"), "film");
    PutFile(Card.filePath("DCIM/101/FILM.MOV"), "film of a kind that can't be shown");
    // Access time and modification time; the copy must keep the second.
    const timespec taken[] = {{1'000'000'000}, {1'000'000'000}};
    utimensat(AT_FDCWD, qPrintable(Card.filePath(Old[1])), taken, 0);
    TPXDcimAcquire dcim;
    dcim.SetSelectedSource(dcim.SourceNameToIndex("test camera"));
    ASSERT_TRUE(dcim.CopyImages(Home.path(), {}, true));
    EXPECT_EQ(FilesBelow(Home.path()),
              (QStringList{"FILM.MOV", "IMG_0001 (2).JPG", "IMG_0001 (3).JPG", "IMG_0001.JPG", "film.MP4"}));
    EXPECT_EQ(ReadFile(Home.filePath("IMG_0001 (3).JPG")), second);
    EXPECT_EQ(QFileInfo(Home.filePath("IMG_0001 (3).JPG")).lastModified().toSecsSinceEpoch(),
              taken[1].tv_sec);
    EXPECT_EQ(FilesBelow(Card.path()), QStringList());

    EXPECT_FALSE(dcim.CopyImages(Home.path(), {}, true));
    EXPECT_EQ(TakeMessage(), "No images were found on the specified device.");
}

TEST_F(Cameras, APictureThatBreaksOffStaysOnTheDeviceAndStopsNoOther) {
    Faults.BreaksOffIn = "100";
    TPXDcimAcquire dcim;
    dcim.SetSelectedSource(dcim.SourceNameToIndex("Test Camera"));
    EXPECT_FALSE(dcim.CopyImages(Home.filePath("no such folder"), {}, true));
    EXPECT_TRUE(TakeMessage().contains("Unable to copy to: "));
    EXPECT_EQ(FilesBelow(Card.path()), Old);
    EXPECT_FALSE(dcim.CopyImages(Home.path(), {}, true));
    EXPECT_TRUE(TakeMessage().contains("Cannot read IMG_0001.JPG"));
    // The picture from folder 101 gets the plain name, so the broken one has left no partial file
    // behind.
    EXPECT_EQ(FilesBelow(Home.path()), QStringList{"IMG_0001.JPG"});
    EXPECT_EQ(FilesBelow(Card.path()), QStringList{Old[0]});
}

TEST_F(Cameras, ACopyIsCalledOffInTheMiddleOfAFilm) {
    PutFile(Card.filePath("DCIM/100/FILM.MP4"), QByteArray(5'000'000, 'x'));
    TPXDcimAcquire dcim;
    dcim.SetSelectedSource(dcim.SourceNameToIndex("Test Camera"));
    int blocks = 0, notices = 0;
    Faults.WhileReading = [&] {
        ++blocks;
        QThread::msleep(60);
    };
    const auto cancel = [&](void*, int) {
        ++notices;
        // Cancels as soon as a second block has begun.
        dcim.Aborting = blocks > 1;
    };
    EXPECT_FALSE(dcim.CopyImages(Home.path(), cancel, true));
    EXPECT_EQ(TakeMessage(), "");
    EXPECT_LT(blocks, 10);
    EXPECT_EQ(FilesBelow(Card.path()).size() + FilesBelow(Home.path()).size(), 3);
    EXPECT_TRUE(QFile::exists(Card.filePath("DCIM/100/FILM.MP4")));
}

TEST_F(Cameras, OnlyWhatCanBeReadIsDelivered) {
    // By name, one damaged file comes before the good pictures and one after them, so neither the
    // first nor the last file may decide the result.
    PutFile(Card.filePath("DCIM/100/A.JPG"), "damaged");
    PutFile(Card.filePath("DCIM/101/Z.JPG"), "damaged");
    TPixolanMIO list;
    ASSERT_TRUE(list.SetAcquireSource(pxaDCIM, "Test Camera"));
    ASSERT_TRUE(list.Acquire());
    ASSERT_EQ(list.PXMBitmap()->Count(), 2);
    EXPECT_EQ(list.Params(1)->Width, 12);

    TPixolanIO io;
    ASSERT_TRUE(io.SetAcquireSource(pxaDCIM, "Test Camera"));
    ASSERT_TRUE(io.Acquire(true));
    EXPECT_EQ(io.PXBitmap()->Width(), 11);
}

TEST_F(Cameras, OnlyANewPictureThatHasArrivedIsDeleted) {
    TPixolanIO io;
    ASSERT_TRUE(io.SetAcquireSource(pxaWIA, "Test Camera"));
    io.AcquireParams().SetVisibleDialog(false);
    TPXWia& wia = io.WIAParams();
    wia.DeleteTakenPicture = true;
    ASSERT_TRUE(io.Acquire(true));
    EXPECT_EQ(io.PXBitmap()->Width(), 11);
    TPXBitmap thumbnail;
    // The camera itself gives an empty thumbnail, so it has to be made in another way.
    EXPECT_TRUE(wia.GetItemThumbnail(nullptr, thumbnail));

    wia.TakePicture = true;
    ASSERT_TRUE(io.Acquire(true));
    EXPECT_EQ(io.PXBitmap()->Width(), 77);
    EXPECT_EQ(wia.TransferFormat, pxtfJpeg);
    // The new picture is deleted after its arrival, while the old one that was imported before is
    // still there.
    EXPECT_EQ(FilesBelow(Card.path()), Old);

    for (const TCameraFaults& faults :
         {TCameraFaults{.TakesNothing = true}, {.BreaksOffIn = "NEW"}, {.TakesRubbish = true}}) {
        Faults = faults;
        EXPECT_FALSE(io.Acquire(true));
        EXPECT_EQ(io.PXBitmap()->Width(), 77);
        // Nothing taken leaves the two old pictures. Otherwise A_NEW.JPG stays as the third; the
        // rubbish replaces the one that broke off, so there are never four.
        EXPECT_EQ(FilesBelow(Card.path()).size(), faults.TakesNothing ? 2 : 3);
    }
}

TEST_F(Cameras, WhatTheDeviceDoesNotHandOverIsNotPassedOverInSilence) {
    PutPicture(Card.filePath("DCIM/102/IMG_0003.JPG"), 13);
    Faults.BreaksOffIn = "101";
    TPixolanMIO list;
    ASSERT_TRUE(list.SetAcquireSource(pxaDCIM, "Test Camera"));
    EXPECT_FALSE(list.Acquire());
    EXPECT_TRUE(list.Aborting());
    EXPECT_EQ(list.PXMBitmap()->Count(), 2);
    EXPECT_TRUE(TakeMessage().contains("IMG_0001.JPG"));

    // Replaces all faults, so folder 101 no longer breaks off but can't be listed. The pictures
    // from 100 and 102 are added to the two in the list, which makes four.
    Faults = {.HidesFolder = "/DCIM/101"};
    EXPECT_FALSE(list.Acquire());
    EXPECT_EQ(list.PXMBitmap()->Count(), 4);
    EXPECT_TRUE(TakeMessage().contains("Cannot read a folder"));
}

TEST_F(Cameras, ACardThatIsPutInLaterIsOffered) {
    TPixolanIO io;
    const int before = io.DCIMParams().SourceCount();
    PutPicture(Home.filePath("DCIM/1.JPG"), 14);
    const TAddedDevice card(Home.path(), "Late Card");
    const hand::TInDialog<> cancel([](QDialog&) {});
    EXPECT_FALSE(io.SelectAcquireSource({pxaDCIM}, 0));
    // The same object had counted the devices before the card came, so it has to look again.
    EXPECT_EQ(io.DCIMParams().SourceCount(), before + 1);
}

TEST(HeldCameras, SayWhoHoldsThem) {
    UseSimulatedScanners();
    const TAddedDevice held(
        {.Id = MakeDeviceId({"held"}), .Name = "Held Camera", .Kind = TDeviceKind::Camera},
        []() -> std::unique_ptr<IPortableDevice> {
            // Thrown on opening, so the device can still be listed and selected.
            throw EDeviceError(EDeviceError::HeldByOthers, "Close the file manager");
        });
    QStringList told;
    const hand::TInDialog<QMessageBox> read([&](QMessageBox& box) { told << box.text(); });
    TPixolanIO io;
    ASSERT_TRUE(io.SetAcquireSource(pxaWIA, "Held Camera"));
    EXPECT_FALSE(io.Acquire(true));
    EXPECT_TRUE(told.size() == 1 && told[0].contains("Close the file manager"))
        << told.join(u'/').toStdString();
    TPXBitmap picture;
    EXPECT_FALSE(io.DCIMParams().Acquire(picture, nullptr));
    // This message may come after Acquire() has returned, so it is waited for.
    EXPECT_TRUE(WaitUntil([&] { return told.size() == 2; }));
    EXPECT_TRUE(told.last().contains("Close the file manager")) << told.last().toStdString();
}

TEST_F(Cameras, AListGetsAllThatWerePicked) {
    PutFile(Card.filePath("DCIM/100/A.JPG"), "damaged");
    TPixolanMIO list;
    ASSERT_TRUE(list.SetAcquireSource(pxaWIA, "Test Camera"));
    const hand::TInDialog<> pick([](QDialog& dialog) {
        dialog.findChild<QListWidget*>()->selectAll();
        dialog.accept();
    });
    ASSERT_TRUE(list.Acquire());
    ASSERT_EQ(list.PXMBitmap()->Count(), 2);
    EXPECT_EQ(list.Params(1)->Width, 12);

    Faults.BreaksOffIn = "101";
    const hand::TInDialog<> pickAgain([](QDialog& dialog) {
        dialog.findChild<QListWidget*>()->selectAll();
        dialog.accept();
    });
    // A damaged picture is skipped without failure, but one that breaks off counts as failure. The
    // other is still added to the list.
    EXPECT_FALSE(list.Acquire()) << "the device has kept one";
    EXPECT_EQ(list.PXMBitmap()->Count(), 3);
}

TEST_F(Cameras, AWebcamGivesAPictureAndIsFreeAgain) {
    TFakeCameras webcams;
    TPixolanIO io;
    ASSERT_TRUE(io.SetAcquireSource(pxaWIA, "Test card (2)"));
    io.AcquireParams().SetVisibleDialog(false);
    ASSERT_TRUE(io.Acquire(true));
    EXPECT_EQ(webcams.LastOpened, 5);
    EXPECT_EQ(io.PXBitmap()->Width(), 64);
    EXPECT_FALSE(webcams.HasBuffers);
    webcams.InUseElsewhere = true;
    EXPECT_FALSE(io.Acquire(true));

    // The viewfinder tells the user when the camera is unplugged.
    webcams.InUseElsewhere = false;
    io.AcquireParams().SetVisibleDialog(true);
    const hand::TInDialog<> look([&](QDialog& dialog) {
        QLabel& finder = *dialog.findChild<QLabel*>();
        EXPECT_TRUE(WaitUntil([&] { return !finder.pixmap().isNull(); }));
        // Unplugged only after a first picture, so that the text can't come from a finder that
        // never worked.
        webcams.Unplugged = true;
        EXPECT_TRUE(WaitUntil([&] { return finder.text().contains("gives no picture"); }));
    });
    EXPECT_FALSE(io.Acquire(true));
}
