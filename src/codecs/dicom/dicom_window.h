// Brings the samples of a DICOM frame into the range of the display: rescaling, the window, and the inversion
// of greys whose smallest value is white.
#pragma once

namespace pixolan {

class TIOParams;
class TPXBitmap;
struct TDicomImage;

// Depending on DICOM_Range, the samples are stretched so that the window fills their range, or the bitmap
// gets the window as its black and white values. `image` receives the window that was used.
void Window8(TDicomImage& image, TPXBitmap& bitmap, TIOParams& params);  // px8g
void Window16(TDicomImage& image, TPXBitmap& bitmap, TIOParams& params); // px16g
// For px32f bitmaps whose rows hold the file's 32 bits, which become values from 0 to 1.
void WindowFloat(const TDicomImage& image, TPXBitmap& bitmap, TIOParams& params);
// Makes the stored bits of px24RGB and px48RGB fill the samples. Windows are only for greys.
void WidenColors(const TDicomImage& image, TPXBitmap& bitmap);
// For px1g.
void InvertMonochrome1(const TDicomImage& image, TPXBitmap& bitmap, TIOParams& params);

}
