// The settings that the print dialogs remember
#pragma once

#include <cstdint>

#include <QString>

#include "platform/graphics/colors.h"

namespace pixolan {

class TStream;

enum TIOPrintPreviewPosition : uint8_t {
    ppTopLeft,
    ppTop,
    ppTopRight,
    ppLeft,
    ppCenter,
    ppRight,
    ppBottomLeft,
    ppBottom,
    ppBottomRight
};
enum TIOPrintPreviewSize : uint8_t {
    psNormal,
    psFitToPage,
    psStretchToPage,
    psFillPage,
    psSpecifiedSize,
    psMultiplePages
};
enum TIOPrintPreviewThumbnailStyle : uint8_t { ptFlat, ptSoftShadow, ptBorder, ptCellBorder };

// Lengths on paper are in inches, whatever unit the dialogs show.
class TIOPrintPreviewParams {
public:
    double MarginTop = 1;
    double MarginLeft = 1;
    double MarginRight = 1;
    double MarginBottom = 1;
    TIOPrintPreviewPosition Position = ppCenter;
    TIOPrintPreviewSize Size = psFitToPage;
    // With psMultiplePages: pages across and down
    double Width = -1;
    double Height = -1;
    double Gamma = 1;
    bool PrintSelected = false;
    bool PrintThumbnails = false;
    int ThumbnailColumns = 4;
    int ThumbnailRows = 5;
    double ThumbnailSpacing = 0.1;
    TIOPrintPreviewThumbnailStyle ThumbnailStyle = ptFlat;
    bool ThumbnailShowText = true;
    // Pixels
    int ContactSheetWidth = 1200;
    int ContactSheetHeight = 800;
    int ContactSheetMargins = 12;
    int ContactSheetSpacing = 6;
    int HeadingSize = 5; // percent of the page's height
    TColor HeadingColor = clBlack;
    int DlgWidth = 0;
    int DlgHeight = 0;
    bool DlgMaximized = false;
    int MaxiDlgWidth = 0;
    int MaxiDlgHeight = 0;
    bool MaxiDlgMaximized = true;

    void Reset() { *this = {}; }

    // Also reads the older form without a tag. Values that the stream doesn't have are left unchanged.
    void LoadFromStream(TStream& stream);
    void SaveToStream(TStream& stream) const;
    void LoadFromFile(const QString& fileName);
    void SaveToFile(const QString& fileName) const;

    // `name` is the name of a field in upper or lower case. An unknown name returns an empty text, and
    // setting it does nothing.
    QString GetProperty(const QString& name) const;
    void SetProperty(const QString& name, const QString& value);

    friend bool operator==(const TIOPrintPreviewParams&, const TIOPrintPreviewParams&) = default;
};

}
