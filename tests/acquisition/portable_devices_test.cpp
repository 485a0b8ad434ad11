/*
 * Checks the access to portable devices with a folder that plays the part of a memory card. The
 * tests put files into Card, call Devices with paths or object ids, and compare the resulting list
 * or the files left in Card and in Home, the folder on the computer's side. They cover navigation,
 * searches, loading pictures, deleting and moving. The last test goes through the camera library
 * instead of the test card's own device.
 */
#include <gmock/gmock.h>

#include "acquisition/pxxWPD.h"
#include "bitmap/pxxBitmaps.h"
#include "io/pixolanio.h"
#include "platform/engines/camera_engine.h"
#include "platform/files/streams.h"
#include "support/full_disk.h"
#include "test_card.h"

using namespace pixolan;

namespace {

class PortableDevices : public testing::Test, public TTestCard {
protected:
    // Gives the names in the order of the list, so the comparisons check the sorting as well.
    QStringList Names() {
        QStringList names;
        for (int index = 0; index < Devices.ObjectCount(); ++index)
            names << Devices.GetObjects(index).FriendlyName;
        return names;
    }

    TPXPortableDevices Devices;
    static constexpr TPXWPDObjectTypes All{pxwFile, pxwFolder};
};

}

TEST_F(PortableDevices, PathsLeadDownAndParentsLeadUp) {
    for (const char* name : {"DCIM/b.jpg", "DCIM/A.png", "DCIM/z/c.jpg"})
        PutFile(Card.filePath(name), "x");
    // A device is found by its name, whatever the case, or by its id. Both kinds of slashes work,
    // also at the end.
    for (const QString& path :
         {QString("WPD:Test Card\\Test Card\\DCIM"), QString("WPD:test card/Test Card/dcim/"),
          Device.Id() + "\\Test Card\\DCIM\\"}) {
        ASSERT_TRUE(Devices.NavigateToFolderPath(path, false, All)) << path.toStdString();
        // Folders come first, then files sorted without regard to case: A.png stands before b.jpg.
        EXPECT_EQ(Names(), (QStringList{"z", "A.png", "b.jpg"}));
    }
    TPXWPDObjectAdvancedProps props;
    // Index 2 is b.jpg. It contains just an "x", so its format can only come from its name.
    ASSERT_TRUE(Devices.GetObjectAdvancedProps(2, props));
    EXPECT_EQ(props.ObjectFormat, _WPD_OBJECT_FORMAT_EXIF);
    EXPECT_EQ(props.ContentType, _WPD_CONTENT_TYPE_IMAGE);

    EXPECT_FALSE(Devices.NavigateToFolderPath("WPD:Another Card\\Test Card\\DCIM", false, All));
    // The failed navigation above left the list in DCIM, so its parent is the card's storage.
    ASSERT_TRUE(Devices.NavigateToParent());
    EXPECT_EQ(Names(), QStringList{"DCIM"});
    ASSERT_TRUE(Devices.NavigateToParent());
    EXPECT_EQ(Names(), QStringList{"Test Card"});
    EXPECT_FALSE(Devices.CanNavigateToParent());
}

TEST_F(PortableDevices, SearchesObeyMasksAndDepth) {
    for (const char* name : {"one.JPG", "tone.png", "sub/one more.jpg"})
        PutFile(Card.filePath(name), "x");
    // A star in front finds the text anywhere in the name, even at its start; a star at the end
    // wants it at the start. Without a star the whole name must fit, and a star alone finds
    // nothing. Case never matters in these searches.
    const std::pair<const char*, QStringList> cases[] = {{"*one", {"one more.jpg", "one.JPG", "tone.png"}},
                                                         {"one*", {"one more.jpg", "one.JPG"}},
                                                         {"one.jpg", {"one.JPG"}},
                                                         {"*", {}}};
    for (const auto& [mask, names] : cases) {
        ASSERT_TRUE(Devices.FindFilesByName(Device.Id(), "/", mask, All, -1));
        EXPECT_EQ(Names(), names) << mask;
    }
    // Depth 0 stays in the folder itself and so leaves out the file in "sub", which -1 above
    // reached. Without an id, the search goes to the device used last.
    ASSERT_TRUE(Devices.FindFilesOfType("/", "*.jpg", 0));
    EXPECT_EQ(Names(), QStringList{"one.JPG"});
}

TEST_F(PortableDevices, LoadFromFileOpensDevicePaths) {
    TPixolanIO io;
    int width = 10;
    for (const QString name : {"two words.png", "100%s %1.png", "it's \"q\".png", "a..b.png", "写真.png"}) {
        // Each picture gets a width of its own, 11 to 15, so one left over from the previous load
        // would be noticed.
        PutPicture(Card.filePath("DCIM/" + name), ++width);
        ASSERT_TRUE(io.LoadFromFile("WPD:Test Card\\Test Card\\DCIM\\" + name, true)) << name.toStdString();
        EXPECT_EQ(io.PXBitmap()->Width(), width);
    }
    PutPicture(Home.filePath("outside.png"), 99);
    // This path climbs out of the card to a picture that does exist, so it must be refused for
    // where it leads.
    const QString outside = "../" + QDir(Home.path()).dirName() + "/outside.png";
    for (const QString& name : {QString("DCIM/none.png"), QString("DCIM/"), outside})
        EXPECT_FALSE(io.LoadFromFile("WPD:Test Card/Test Card/" + name, true)) << name.toStdString();
    // Loads that fail keep the last picture, of width 15.
    EXPECT_EQ(io.PXBitmap()->Width(), width);
}

TEST_F(PortableDevices, DeletingStaysOnTheCardAndSparesItsRoot) {
    PutFile(Home.filePath("mine.txt"), "mine");
    PutFile(Card.filePath("DCIM/a.jpg"), "a");
    // The link lies on the card but leads to Home, so neither reading nor deleting may follow it.
    QFile::link(Home.path(), Card.filePath("DCIM/link"));
    TMemoryStream stream;
    EXPECT_FALSE(Devices.CopyStreamFromDevice(Device.Id(), "/DCIM/link/mine.txt", stream, false));
    // Among these are the root in several spellings, a file behind the link and one that doesn't
    // exist. -1 means that nothing was deleted.
    for (const char* id : {"", "DEVICE", "/", "/DCIM/..", "/DCIM/link/mine.txt", "/none"})
        EXPECT_EQ(Devices.DeleteFromDevice(Device.Id(), QString(id), true), -1) << id;
    Devices.SetActiveDeviceID(Device.Id());
    EXPECT_EQ(Devices.DeleteFromDevice(QStringList{"77"}, true), -1);
    // Without the last argument, a folder that isn't empty stays.
    EXPECT_EQ(Devices.DeleteFromDevice(Device.Id(), QString("/DCIM"), false), -1);
    EXPECT_EQ(ReadFile(Card.filePath("DCIM/a.jpg")), "a");

    // The result counts the objects asked for, not the files below them. The link goes with the
    // folder, but its target stays.
    EXPECT_EQ(Devices.DeleteFromDevice(Device.Id(), QString("/DCIM"), true), 1);
    EXPECT_TRUE(QDir(Card.path()).isEmpty());
    EXPECT_EQ(FilesBelow(Home.path()), QStringList{"mine.txt"});
}

TEST_F(PortableDevices, WhateverADeviceCallsAFileItFitsIntoAFolderHere) {
    const QString letters = QStringLiteral("\u6f22").repeated(100); // of three bytes each
    // File names may have 255 bytes on common Linux file systems. 83 letters of 3 bytes and ".jpg"
    // make 253; one more letter would make 256. The ending is kept and the stem cut.
    const std::pair<QString, QString> names[] = {{"a.jpg", "a.jpg"},
                                                 {"../a.jpg", "a.jpg"},
                                                 {"x\\..\\a.jpg", "a.jpg"},
                                                 {"x/..", ""},
                                                 {letters + ".jpg", letters.left(83) + ".jpg"}};
    for (const auto& [name, local] : names)
        EXPECT_EQ(LocalNameForDeviceFile(name), local);
}

TEST_F(PortableDevices, AMoveThatFailsKeepsBothSidesAsTheyWere) {
    const QByteArray bytes(600'000, 'p');
    PutFile(Card.filePath("a.jpg"), bytes);
    PutFile(Home.filePath("a.jpg"), "old");
    PutFile(Home.filePath("b.jpg"), bytes);
    {
        // The file has 600'000 bytes, more than the disk takes, so both moves break off on the
        // way. The limit ends with this block.
        const TFullDisk full(100'000);
        EXPECT_FALSE(Devices.CopyFileFromDevice(Device.Id(), "/a.jpg", Home.filePath("a.jpg"), false, true));
        EXPECT_FALSE(Devices.CopyFileToDevice(Device.Id(), "/", Home.filePath("b.jpg"), true));
    }
    // Source and target are the same file here; a move that deleted its source afterwards would
    // lose it.
    EXPECT_FALSE(Devices.CopyFileFromDevice(Device.Id(), "/a.jpg", Card.filePath("a.jpg"), false, true));
    // The card already has an a.jpg, which must not be replaced.
    EXPECT_FALSE(Devices.CopyFileToDevice(Device.Id(), "/", Home.filePath("a.jpg"), true));
    // The lists of files also show that no partial copy was left behind.
    EXPECT_EQ(FilesBelow(Card.path()), QStringList{"a.jpg"});
    EXPECT_EQ(ReadFile(Card.filePath("a.jpg")), bytes);
    EXPECT_EQ(FilesBelow(Home.path()), (QStringList{"a.jpg", "b.jpg"}));
    EXPECT_EQ(ReadFile(Home.filePath("a.jpg")), "old");

    EXPECT_TRUE(Devices.CopyFileToDevice(Device.Id(), "/", Home.filePath("b.jpg"), true));
    EXPECT_EQ(ReadFile(Card.filePath("b.jpg")), bytes);
    EXPECT_FALSE(QFile::exists(Home.filePath("b.jpg")));
}

// Uses the camera library's driver that shows a folder as a camera.
TEST_F(PortableDevices, TheCameraLibraryListsReadsWritesAndDeletes) {
    const QByteArray bytes = QByteArray("0123456789").repeated(70'000);
    PutFile(Card.filePath("DCIM/a.jpg"), bytes);
    const TAddedDevice camera(
        {.Id = MakeDeviceId({"camera"}), .Name = "Camera", .Kind = TDeviceKind::Camera},
        [&] { return Engine<ICameraEngine>().Open("Mass Storage Camera", "disk:" + Card.path()); });
    ASSERT_TRUE(Devices.FindFilesOfType(camera.Id(), {}, "*.jpg", -1)) << Devices.LastError().toStdString();
    ASSERT_EQ(Names(), QStringList{"a.jpg"});
    EXPECT_EQ(Devices.GetObjects(0).SizeBytes, uint64_t(bytes.size()));
    // This moves the file by its index in the list: a.jpg is gone from the card when its files are
    // listed below.
    ASSERT_TRUE(Devices.CopyFileFromDevice(0, Home.filePath("b.jpg"), false, true));
    EXPECT_EQ(ReadFile(Home.filePath("b.jpg")), bytes);
    ASSERT_TRUE(Devices.CreateFolderOnDevice(camera.Id(), "/DCIM", "new"));
    ASSERT_TRUE(Devices.CopyFileToDevice(camera.Id(), "/DCIM/new", Home.filePath("b.jpg"), false))
        << Devices.LastError().toStdString();
    EXPECT_EQ(FilesBelow(Card.path()), QStringList{"DCIM/new/b.jpg"});
    EXPECT_EQ(ReadFile(Card.filePath("DCIM/new/b.jpg")), bytes);
    EXPECT_EQ(Devices.DeleteFromDevice(camera.Id(), QString("/DCIM"), true), 1);
    EXPECT_TRUE(QDir(Card.path()).isEmpty());
}
