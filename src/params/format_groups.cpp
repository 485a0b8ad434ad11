#include "params/format_groups.h"

#include <utility>

#include "foundation/desktop/file_names.h"
#include "params/file_form.h"
#include "platform/geometry.h"
#include <QRegularExpression>

namespace pixolan {

// Portrait, in points, in the order of TIOPDFPaperSize.
static constexpr TSize PaperSizes[] = {{2380, 3368}, {1684, 2380}, {1190, 1684}, {842, 1190},
                                       {595, 842},   {421, 595},   {297, 421},   {501, 709},
                                       {612, 792},   {612, 1008},  {1224, 792},  {792, 1224}};
static_assert(std::size(PaperSizes) == pxpAuto);

static TIOPDFPaperSize FindPaperSize(TSize paper) {
    for (int size = pxpA0; size < pxpAuto; ++size)
        if (PaperSizes[size] == paper)
            return TIOPDFPaperSize(size);
    return pxpUnknown;
}

static bool IsLedgerOrTabloid(TSize paper) {
    return paper == PaperSizes[pxpLedger] || paper == PaperSizes[pxpTabloid];
}

TIOPDFPaperSize TIOPSGroup::PS_PaperSize() const {
    return FindPaperSize({PS_PaperWidth, PS_PaperHeight});
}

void TIOPSGroup::SetPS_PaperSize(TIOPDFPaperSize size) {
    if (size >= pxpAuto)
        return;
    PS_PaperWidth = PaperSizes[size].Width;
    PS_PaperHeight = PaperSizes[size].Height;
}

TPXPageLayout TIOPDFPaper::PDF_PaperLayout() const {
    if (IsLedgerOrTabloid({PDF_PaperWidth, PDF_PaperHeight}))
        return pxlPortrait;
    return PDF_PaperHeight < PDF_PaperWidth ? pxlLandscape : pxlPortrait;
}

void TIOPDFPaper::SetPDF_PaperLayout(TPXPageLayout layout) {
    if (IsLedgerOrTabloid({PDF_PaperWidth, PDF_PaperHeight}) || PDF_PaperWidth == PDF_PaperHeight)
        return;
    if (layout != PDF_PaperLayout())
        std::swap(PDF_PaperWidth, PDF_PaperHeight);
}

TIOPDFPaperSize TIOPDFPaper::PDF_PaperSize() const {
    if (PDF_PaperWidth == 0 && PDF_PaperHeight == 0)
        return pxpAuto;
    return PDF_PaperLayout() == pxlLandscape ? FindPaperSize({PDF_PaperHeight, PDF_PaperWidth})
                                             : FindPaperSize({PDF_PaperWidth, PDF_PaperHeight});
}

void TIOPDFPaper::SetPDF_PaperSize(TIOPDFPaperSize size) {
    if (size == pxpUnknown)
        return;
    TSize paper = size == pxpAuto ? TSize{} : PaperSizes[size];
    if (PDF_PaperLayout() == pxlLandscape && !IsLedgerOrTabloid(paper))
        std::swap(paper.Width, paper.Height);
    PDF_PaperWidth = paper.Width;
    PDF_PaperHeight = paper.Height;
}

double TIORAWGroup::RAW_UserWhiteBalance(int index) const {
    return index >= 0 && index < 4 ? fUserWhiteBalance[size_t(index)] : 0;
}

void TIORAWGroup::SetRAW_UserWhiteBalance(int index, double value) {
    if (index >= 0 && index < 4)
        fUserWhiteBalance[size_t(index)] = value;
}

double PDFDateToDateTime(const QString& text) {
    static const QRegularExpression Form(R"(^(?:D:)?(\d{4})(\d\d)?(\d\d)?(\d\d)?(\d\d)?(\d\d)?(?:$|[Z+-]))");
    const QRegularExpressionMatch match = Form.match(text.trimmed());
    auto number = [&](int part, int absent) {
        return match.hasCaptured(part) ? match.captured(part).toInt() : absent;
    };
    return ClockTimeToDays(
        {QDate(number(1, 0), number(2, 1), number(3, 1)), QTime(number(4, 0), number(5, 0), number(6, 0))});
}

double TIOPDFGroup::PDF_CreateDate2() const {
    return PDFDateToDateTime(PDF_CreateDate);
}

double TIOPDFGroup::PDF_ModifyDate2() const {
    return PDFDateToDateTime(PDF_ModifyDate);
}

}
