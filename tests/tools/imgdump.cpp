// imgdump FILE OUT [INDEX]: opens a picture of any format that the library reads, and writes it as PAM, with
// alpha if it has any, so that other programs can compare it.
#include <cstdio>

#include <QApplication>

#include "bitmap/pxxBitmaps.h"
#include "foundation/startup.h"
#include "io/pixolanio.h"
#include "platform/files/streams.h"

using namespace pixolan;

namespace {

// 16 bits per channel are kept, everything else is written with 8.
QByteArray PixelRow(TPXBitmap& bitmap, int y) {
    QByteArray row;
    // Is null if the picture has no alpha; then the row has three channels instead of four.
    TPXBitmap* alpha = bitmap.AlphaChannelOpt();
    for (int x = 0; x < bitmap.Width(); ++x) {
        if (bitmap.PixelFormat() == px48RGB) {
            const TRGB48 pixel = bitmap.Pixels_px48RGB(x, y);
            for (uint16_t value : {pixel.r, pixel.g, pixel.b}) {
                // PAM wants the high byte first: 0x1234 is written as 12 34, whatever the byte
                // order of the machine.
                row += char(value >> 8);
                row += char(value);
            }
            // Alpha has 8 bits here. Writing the byte twice multiplies it by 257, so 255 becomes
            // 65535, the full value for 16 bits, and 128 becomes 32896.
            if (alpha)
                row += QByteArray(2, char(alpha->Pixels_px8(x, y)));
        } else {
            const TRGB pixel = bitmap.Pixels_px24RGB(x, y);
            row += char(pixel.r);
            row += char(pixel.g);
            row += char(pixel.b);
            if (alpha)
                row += char(alpha->Pixels_px8(x, y));
        }
    }
    return row;
}

void WritePAM(TPXBitmap& bitmap, const QString& fileName) {
    // Leaves two formats for PixelRow to handle. Grey with 16 bits becomes 48 bit colour, as 24
    // bits would lose its lower half. The caller's bitmap itself is converted, and this has to
    // come before the header, which depends on the format.
    bitmap.SetPixelFormat(bitmap.PixelFormat() == px48RGB || bitmap.PixelFormat() == px16g ? px48RGB
                                                                                           : px24RGB);
    const bool hasAlpha = bitmap.HasAlphaChannel();
    TFileStream file(fileName, fmCreate);
    file.WriteBytes(QString("P7\nWIDTH %1\nHEIGHT %2\nDEPTH %3\nMAXVAL %4\nTUPLTYPE %5\nENDHDR\n")
                        .arg(bitmap.Width())
                        .arg(bitmap.Height())
                        .arg(hasAlpha ? 4 : 3)
                        .arg(bitmap.PixelFormat() == px48RGB ? 65535 : 255)
                        .arg(hasAlpha ? "RGB_ALPHA" : "RGB")
                        .toLatin1());
    for (int y = 0; y < bitmap.Height(); ++y)
        file.WriteBytes(PixelRow(bitmap, y));
}

}

int main(int argc, char** argv) {
    // Lets the program run without a display. A platform that the user has set is kept.
    // QApplication reads the variable when it is constructed, so this can't come later.
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    const QStringList arguments = application.arguments();
    if (arguments.size() < 3) {
        std::fputs("imgdump FILE OUT [INDEX]\n", stderr);
        return 1;
    }
    try {
        // Is inside the try block so that an exception during startup also ends in a message and
        // the exit code 1.
        TPXLibrary library;
        TPixolanIO io;
        // The index has to be set before loading, since it selects which picture of the file is
        // read. Text that isn't a number counts as 0.
        if (arguments.size() > 3)
            io.Params().SetImageIndex(arguments[3].toInt());
        if (!io.LoadFromFile(arguments[1], true)) {
            std::fprintf(stderr, "%s: the picture can't be read\n", qPrintable(arguments[1]));
            return 1;
        }
        WritePAM(*io.PXBitmap(), arguments[2]);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s: %s\n", qPrintable(arguments[1]), error.what());
        return 1;
    }
}
