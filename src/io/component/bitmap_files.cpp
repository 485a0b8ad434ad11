// The methods with which a bitmap loads and saves itself
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "foundation/text/texts.h"
#include "io/formats/file_formats.h"
#include "io/picture/image_index.h"
#include "io/pixolanio.h"
#include "platform/files/streams.h"
#include <QRegularExpression>

namespace pixolan {

namespace {

// A component for one load or save of a bitmap.
class TBitmapIO {
public:
    // The component works directly on the caller's bitmap, and both references are kept, so bitmap
    // and parameters must outlive this object. Parameters may be null; the component's own then
    // apply.
    TBitmapIO(TPXBitmap& bitmap, TIOParams* params) : fBitmap(bitmap), fParams(params) {
        IO.SetAttachedPXBitmap(&bitmap);
        IO.OnProgress = bitmap.OnProgress;
        if (params)
            IO.AssignParams(*params);
    }

    // Runs `load`, which is expected to use IO, and then passes on the results. Parameters are
    // handed back and the owner is notified even after an aborted load, because some of the pixels
    // may have been read by then.
    bool Load(const std::function<void()>& load) {
        IO.AutoAdjustDPI = PXGlobalSettings().AutoAdjustDPI();
        IO.WicFastLoading = fBitmap.WicFastLoading();
        load();
        if (fParams)
            fParams->AssignWithPicture(IO.Params());
        fBitmap.UpdateOwner(pxurIO);
        CallHandler(fBitmap.OnChanged, fBitmap);
        return !IO.Aborting();
    }

    // Saving leaves the pixels alone, so unlike Load it notifies nobody and doesn't copy the
    // parameters back.
    bool Save(const std::function<void()>& save) {
        save();
        return !IO.Aborting();
    }

    // The type comes from the component's parameters, so this must run after the load or save that
    // determines it.
    void KeepName(const QString& fileName) {
        fBitmap.SetFilename(fileName);
        fBitmap.SetFileType(IO.Params().FileType);
    }

    TPixolanIO IO;

private:
    TPXBitmap& fBitmap;
    TIOParams* fParams;
};

QString WithoutPassword(const QString& fileName) {
    if (GetURLProtocol(fileName) == pxurlNone)
        return fileName;
    // Group 1 ends before the first colon after the slashes, and the rest up to the @ is dropped:
    // name:word@host becomes name@host. A port as in host:8080 stays, as no @ follows it before
    // the next slash.
    static const QRegularExpression Login("^([^/]*//[^/:]*):[^/]*@");
    return QString(fileName).replace(Login, "\\1@");
}

// The caller's -1 lets the content or the name decide. The component expects 0 for that.
TIOFileType KnownType(TIOFileType fileType) {
    return std::max(fileType, 0);
}

}

// Delegating to the default constructor makes the bitmap complete before Read uses it, and its
// destructor runs if Read throws.
TPXBitmap::TPXBitmap(const QString& fileName, TIOParams* params) : TPXBitmap() {
    Read(fileName, params);
}

TPXBitmap::TPXBitmap(const void* buffer, int64_t bufferSize, TIOFileType format) : TPXBitmap() {
    Read(buffer, bufferSize, format);
}

bool TPXBitmap::LoadFromFile(const QString& fileName, bool checkUnknown) {
    return Read(fileName, nullptr, checkUnknown);
}

bool TPXBitmap::LoadFromStream(TStream& stream, TIOFileType format) {
    return Read(stream, format);
}

bool TPXBitmap::LoadFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format) {
    return Read(buffer, bufferSize, format);
}

bool TPXBitmap::Read(const QString& fileName, TIOParams* params, bool checkUnknown) {
    TBitmapIO file(*this, params);
    // The name is set inside the lambda so that OnChanged, which Load calls afterwards, already
    // sees it.
    return file.Load([&] {
        // If some pixels of a damaged file could be read, the load returns False but the parameters have the
        // file's name.
        if (file.IO.LoadFromFile(fileName, checkUnknown) ||
            file.IO.Params().Filename == SplitFileNameAndIndex(fileName).Name)
            file.KeepName(WithoutPassword(fileName));
    });
}

// A stream has no name, so KeepName isn't called and the bitmap's file name isn't set here.
bool TPXBitmap::Read(TStream& stream, TIOFileType fileType, TIOParams* params) {
    TBitmapIO file(*this, params);
    return file.Load([&] { file.IO.LoadFromStream(stream, KnownType(fileType)); });
}

bool TPXBitmap::Read(const void* buffer, int64_t bufferSize, TIOFileType fileType, TIOParams* params) {
    TBitmapIO file(*this, params);
    return file.Load([&] { file.IO.LoadFromBuffer(buffer, bufferSize, KnownType(fileType)); });
}

bool TPXBitmap::LoadFromResource(const QString& resName, TIOFileType format) {
    TBitmapIO file(*this, nullptr);
    return file.Load([&] { file.IO.LoadFromResource(resName, KnownType(format)); });
}

bool TPXBitmap::LoadFromResource(const QString& modulePath, const QString& resType, int resID,
                                 TIOFileType format) {
    TBitmapIO file(*this, nullptr);
    // Numbered resources are passed on as text, so ID 5 becomes "INTRESOURCE:5".
    const QString name = QStringLiteral("INTRESOURCE:%1").arg(resID);
    return file.Load([&] { file.IO.LoadFromResource(modulePath, resType, name, KnownType(format)); });
}

bool TPXBitmap::SaveToFile(const QString& fileName, TIOFileType format) {
    return Write(fileName, format);
}

bool TPXBitmap::SaveToStream(TStream& stream, TIOFileType format) {
    return Write(stream, format);
}

bool TPXBitmap::Write(const QString& fileName, TIOFileType fileType, TIOParams* params) {
    TBitmapIO file(*this, params);
    // The abort test keeps the former name and type when the save fails.
    return file.Save([&] {
        file.IO.SaveToFile(fileName, KnownType(fileType));
        if (!file.IO.Aborting())
            file.KeepName(fileName);
    });
}

bool TPXBitmap::Write(const QString& fileName, TIOParams* params) {
    // Type 0 leaves the choice to the component, which has the file name to go by.
    return Write(fileName, 0, params);
}

bool TPXBitmap::Write(TStream& stream, TIOFileType fileType, TIOParams* params) {
    TBitmapIO file(*this, params);
    return file.Save([&] { file.IO.SaveToStream(stream, KnownType(fileType)); });
}

QByteArray TPXBitmap::AsBase64() {
    // A bitmap whose type has no format entry is encoded as JPEG, and that type stays set
    // afterwards.
    const TPXFileFormatInfo* format = GetFileFormatInfoByType(fFileType);
    if (!format) {
        fFileType = ioJPEG;
        format = GetFileFormatInfoByType(fFileType);
    }
    TMemoryStream text;
    TPixolanIO io(*this);
    io.SaveToText(text, fFileType, pxtfBase64);
    if (!format || io.Aborting() || text.Size() == 0)
        return {};
    QByteArray encoded = text.Bytes();
    // A final line break is cut off so that the text can be embedded as it is.
    if (encoded.endsWith("\r\n"))
        encoded.chop(2);
    // The result consists of "image/", the extension, ";base64," and the text. There is no "data:"
    // in front.
    return "image/" + format->SuitableExtension().toLatin1() + ";base64," + encoded;
}

void TPXBitmap::SetAsBase64(const QByteArray& value) {
    // An empty value loads nothing and keeps the pixels, but the owner is still notified. A failed
    // load throws before the type is changed or the owner is notified.
    if (!value.isEmpty()) {
        TMemoryStream text(value);
        TPixolanIO io(*this);
        if (!io.LoadFromText(text, pxtfBase64))
            throw EPXException(FormatPXError(pxerRead));
        fFileType = io.Params().FileType;
    }
    UpdateOwner(pxurIO);
}

}
