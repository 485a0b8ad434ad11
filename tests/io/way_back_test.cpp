// Which pictures may go back into their files.
#include "io/editing/way_back.h"

#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>

#include "io/pixolanio.h"
#include "platform/files/native_names.h"

using namespace pixolan;

TEST(WayBack, IsFoundWithoutHarmToWhatElseIsInTheFile) {
    const QTemporaryDir folder;
    QProcess shell;
    shell.setWorkingDirectory(folder.path());
    shell.start("bash", {"-ec", R"(
        convert -size 16x16 xc:red -quality 97 photo.jpg
        cp photo.jpg $'caf\xe9.jpg'
        convert -size 16x16 xc:red xc:blue moving.webp
        cp moving.webp $'caf\xe9.webp'
        convert -size 16x16 xc:red xc:blue pages.tif
        convert -size 16x16 xc:red xc:blue pages.dcx
        convert -size 16x16 xc:red xc:red xc:blue layers.psd)"});
    shell.waitForFinished(-1);
    ASSERT_EQ(shell.exitCode(), 0) << shell.readAllStandardError().data();
    const struct {
        const char* Name;
        TWayBack Way;
        bool IsAlone;
    } cases[] = {
        {"photo.jpg", TWayBack::WholeFile, true}, {"caf\xE9.jpg", TWayBack::WholeFile, true},
        {"moving.webp", TWayBack::None, false},   {"caf\xE9.webp", TWayBack::None, false},
        {"pages.tif", TWayBack::TiffPage, false}, {"pages.dcx", TWayBack::None, false},
        {"layers.psd", TWayBack::None, false},
    };
    for (const auto& [native, way, isAlone] : cases) {
        const QString name = folder.path() + "/" + NameFromNative(native);
        TPixolanIO io;
        ASSERT_TRUE(io.LoadFromFile(name, true)) << native;
        EXPECT_EQ(WayBackInto(name, io), way) << native;
        EXPECT_EQ(HoldsOnePictureAlone(name), isAlone) << native;
        if (name.endsWith("jpg")) {
            KeepQualityOfFile(name, io.Params());
            EXPECT_EQ(io.Params().JPEG_Quality, 97) << native;
        }
    }
}
