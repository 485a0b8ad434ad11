// The Fourier transform of an image: one square plane of complex numbers for each colour, or one for grey.
// The zero frequency lies in the middle. The code is in filters/fourier_image.cpp.
#pragma once

#include <array>
#include <vector>

#include "platform/events.h"
#include "processing/filters/complex_plane.h"
#include "processing/pixolanproc.h"

namespace pixolan {

// The numbers of one frequency. Those of missing planes are nullptr.
struct TPXComplexColor {
    float* real_Red = nullptr;
    float* imag_Red = nullptr;
    float* real_Blue = nullptr;
    float* imag_Blue = nullptr;
    float* real_Green = nullptr;
    float* imag_Green = nullptr;
    float* imag_gray = nullptr;
    float* real_gray = nullptr;
};

class TPXFtImage : public TEventSource {
public:
    TPXFtImage() = default;
    TPXFtImage(const TPXFtImage&) = delete;
    TPXFtImage& operator=(const TPXFtImage&) = delete;
    void Assign(const TPXFtImage& source);

    // Returns the size of a reduced copy whose spectrum can be edited without waiting.
    static TSize CalcSuitableSourceSize(TSize original);
    // Returns the side of the square: the smallest power of two that holds the image.
    static int CalcFFTImageSize(TSize image);

    // Puts the image in the middle of a black square and transforms it. Its lightest value is scaled to 1. A
    // plane takes 8 bytes per point. Raises std::bad_alloc if there is no memory.
    void BuildFT(const TPXBitmap& bitmap, TPXFtImageType imageType);
    // Gets the magnitudes on a logarithmic scale, as a px24RGB square. Before BuildFT, this function and
    // BuildBitmap leave the bitmap unchanged.
    void GetFTImage(TPXBitmap& bitmap) const;
    // Transforms back to px24RGB pixels, which are as light as before. Without the zero frequency, which
    // holds the mean, only faint edges are left, so each channel is stretched to 0 to 255. The bitmap keeps
    // its alpha channel.
    void BuildBitmap(TPXBitmap& bitmap);

    TPXFtImageType Imagetype() const { return fImageType; }
    int ComplexWidth() const { return fSide; }
    int ComplexHeight() const { return fSide; }
    // The pointers are valid until the next BuildFT or Assign. Outside the square, all are nullptr.
    TPXComplexColor GetComplexImage(int x, int y);

    // HiPass removes the frequencies up to `radius` from the middle, and LoPass those beyond it.
    void HiPass(int radius);
    void LoPass(int radius);
    // The zone includes its right and bottom.
    void ClearZone(int x1, int y1, int x2, int y2, float real = 0, float imaginary = 0);
    void ClearZone(const TPXMask& mask, float real = 0, float imaginary = 0);

    TPXProgressEvent OnProgress;

private:
    void Transform(TComplexPlane& plane, size_t index, TComplexPlane::TDirection direction);
    template <typename Test>
    void SetWhere(const TRect& box, float real, float imaginary, Test isMeant);
    size_t PlaneCount() const { return fImageType == pxitRGB ? 3 : fImageType == pxitGrayscale ? 1 : 0; }

    TPXFtImageType fImageType = pxitUnknown;
    int fSide = 0;
    TRect fImageArea;                   // within the square
    std::vector<TComplexPlane> fPlanes; // red, green and blue, or grey
    std::array<uint8_t, 3> fLightest{}; // the level that is 1 in each
};

}
