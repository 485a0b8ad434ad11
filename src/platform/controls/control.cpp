#include "platform/controls/control.h"

#include <cmath>
#include <cstring>

#include <QCursor>
#include <QPaintEvent>
#include <QPainter>
#include <QPointer>
#include <QScrollBar>
#include <QStyleOptionSlider>
#include <QWheelEvent>

#include "platform/controls/application.h"
#include "platform/graphics/bitmap.h"
#include "platform/memory.h"

namespace pixolan {

namespace {

// A scroll bar that leaves the wheel to the control. Groove and thumb are drawn once and then only put
// together: while a picture is dragged in a large window, they would take half as long as the picture.
class TBar : public QScrollBar {
public:
    TBar(Qt::Orientation orientation, QWidget* parent) : QScrollBar(orientation, parent) {
        setCursor(Qt::ArrowCursor);
        setFocusPolicy(Qt::NoFocus);
        // Qt's own menu moves the thumb without asking the control.
        setContextMenuPolicy(Qt::PreventContextMenu);
        hide();
    }

    // Calls the control, whose handlers may destroy it. Qt still uses the bar then, so the bar is deleted
    // later.
    template <typename Call>
    void Tell(Call&& call) {
        ++fTellings;
        Guarded(call);
        if (--fTellings == 0 && !parent())
            deleteLater();
    }

    // Must be called when the control is being destroyed.
    void Leave() {
        if (fTellings == 0)
            return;
        // Without the bar, events of the mouse would reach the control, which is partly destroyed.
        parent()->installEventFilter(this);
        setParent(nullptr);
    }

    bool eventFilter(QObject*, QEvent*) override { return true; }

protected:
    void wheelEvent(QWheelEvent* event) override { event->ignore(); }

    void mousePressEvent(QMouseEvent* event) override {
        fIsPressed = true;
        QScrollBar::mousePressEvent(event);
    }

    void mouseReleaseEvent(QMouseEvent* event) override {
        fIsPressed = false;
        QScrollBar::mouseReleaseEvent(event);
    }

    void paintEvent(QPaintEvent* event) override {
        // Other styles may draw the groove differently for each place of the thumb. Only the base class knows
        // which part the mouse is on. With a fractional scale, the edges of the thumb depend on its place.
        const qreal ratio = devicePixelRatioF();
        if (fIsPressed || underMouse() || !isEnabled() || !style()->inherits("QFusionStyle") ||
            ratio != std::floor(ratio))
            return QScrollBar::paintEvent(event);
        QStyleOptionSlider option;
        initStyleOption(&option);
        const auto place = [&](QStyle::SubControl part) {
            return style()->subControlRect(QStyle::CC_ScrollBar, &option, part, this);
        };
        const QRect thumb = place(QStyle::SC_ScrollBarSlider);
        // At the ends of the groove, the thumb's outline lies under the buttons.
        const QMargins ends = orientation() == Qt::Horizontal ? QMargins(Outline, 0, Outline, 0)
                                                              : QMargins(0, Outline, 0, Outline);
        if (!place(QStyle::SC_ScrollBarGroove).contains(thumb + ends))
            return QScrollBar::paintEvent(event);
        DrawParts(option, thumb);
        QPainter painter(this);
        painter.drawPixmap(0, 0, fGroove);
        painter.drawPixmap(thumb.topLeft() - QPoint(Outline, Outline), fThumb);
    }

private:
    static constexpr int Outline = 2; // room for the thumb's outline, also when a unit has several pixels

    struct TLook {
        QSize Bar, Thumb;
        qreal PixelRatio = 0;
        qint64 Palette = 0;
        QStyle::State State;
        Qt::LayoutDirection Direction = Qt::LeftToRight;
        bool operator==(const TLook&) const = default;
    };

    void DrawParts(QStyleOptionSlider& option, const QRect& thumb) {
        const TLook look{size(),       thumb.size(),    devicePixelRatioF(), option.palette.cacheKey(),
                         option.state, option.direction};
        if (look == fLook)
            return;
        fLook = look;
        const auto draw = [&](const QRect& area, const QColor& ground, QStyle::SubControls parts) {
            QPixmap picture(area.size() * look.PixelRatio);
            picture.setDevicePixelRatio(look.PixelRatio);
            picture.fill(ground);
            option.subControls = parts;
            QPainter painter(&picture);
            painter.translate(-area.topLeft());
            style()->drawComplexControl(QStyle::CC_ScrollBar, &option, &painter, this);
            return picture;
        };
        fGroove = draw(rect(), option.palette.color(QPalette::Window),
                       QStyle::SC_All & ~QStyle::SubControls(QStyle::SC_ScrollBarSlider));
        fThumb = draw(thumb.adjusted(-Outline, -Outline, Outline, Outline), Qt::transparent,
                      QStyle::SC_ScrollBarSlider);
    }

    int fTellings = 0; // nested calls of `Tell`, when a handler processes events
    bool fIsPressed = false;
    QPixmap fGroove;
    QPixmap fThumb;
    TLook fLook; // of both pixmaps
};

// An action that Qt doesn't number.
constexpr int ThumbLetGo = -1;

// Converts rows from 24 to 32 bits.
void CopyRows(const TBitmap& source, QImage& dest, const QRect& rect) {
    for (int y = rect.top(); y <= rect.bottom(); ++y) {
        const uint8_t* from = source.ScanLine(y) + 3 * rect.left();
        auto* to = reinterpret_cast<uint32_t*>(dest.scanLine(y)) + rect.left();
        // Reads four bytes at a time: three of this pixel, one of the next.
        const int last = rect.width() - 1;
        for (int x = 0; x < last; ++x, from += 3) {
            uint32_t pixel;
            std::memcpy(&pixel, from, sizeof pixel);
            to[x] = pixel | 0xFF000000;
        }
        to[last] = 0xFF000000 | uint32_t(from[2]) << 16 | uint32_t(from[1]) << 8 | from[0];
    }
}

}

// The picture of the client area that is shown on the screen.
class TCustomControl::TFrontImage : public TSurface {
public:
    explicit TFrontImage(TCustomControl& control) : fControl(control) {}

    TSize Size() const override { return fControl.ClientSize(); }

    QImage Begin() override { return LayOver(Image()); }

    void End(const QRect& changed) override {
        // Drawings inside `Paint` go to the screen when it has ended.
        if (!changed.isEmpty() && !fControl.fPainting)
            fControl.update(fControl.ToWidget(changed));
    }

    // Returns the image in client size. New parts are invalid.
    QImage& Image() {
        const TSize size = fControl.ClientSize();
        if (fImage.width() != size.Width || fImage.height() != size.Height) {
            QImage image(std::max(size.Width, 1), std::max(size.Height, 1), QImage::Format_RGB32);
            if (image.isNull())
                throw std::bad_alloc();
            PreferLargePages(image.bits(), image.sizeInBytes());
            image.fill(Qt::white);
            if (!fImage.isNull()) {
                QPainter painter(&image);
                painter.setCompositionMode(QPainter::CompositionMode_Source);
                painter.drawImage(0, 0, fImage);
            }
            const QRegion fresh = QRegion(image.rect()) - QRegion(fImage.rect());
            fControl.fInvalid += fresh;
            fImage = image;
        }
        return fImage;
    }

private:
    TCustomControl& fControl;
    QImage fImage;
};

TCustomControl::TCustomControl(QWidget* parent)
    : QWidget(parent), fReceiver([this](const TMessage& message) { WndProc(message); }),
      fFront(std::make_unique<TFrontImage>(*this)), fCanvas(std::make_unique<TCanvas>(*fFront)) {
    setAttribute(Qt::WA_OpaquePaintEvent);
    setMouseTracking(true);
    for (TScrollBarKind kind : {sbHorizontal, sbVertical}) {
        auto* bar = new TBar(kind == sbHorizontal ? Qt::Horizontal : Qt::Vertical, this);
        connect(bar, &QScrollBar::actionTriggered, this,
                [this, kind](int action) { ScrollBarAction(kind, action); });
        connect(bar, &QScrollBar::sliderReleased, this, [this, kind] { ScrollBarAction(kind, ThumbLetGo); });
        fBars[kind] = bar;
    }
}

TCustomControl::~TCustomControl() {
    for (QScrollBar* bar : fBars)
        static_cast<TBar*>(bar)->Leave();
}

// Size

int TCustomControl::Width() const {
    return int(std::lround(width() * devicePixelRatioF()));
}

int TCustomControl::Height() const {
    return int(std::lround(height() * devicePixelRatioF()));
}

int TCustomControl::BorderWidth() const {
    return fBorder ? int(std::lround(devicePixelRatioF())) : 0;
}

TSize TCustomControl::ClientSize() const {
    TSize size{Width() - 2 * BorderWidth(), Height() - 2 * BorderWidth()};
    if (fShown[sbVertical])
        size.Width -= ScrollBarSize(sbVertical);
    if (fShown[sbHorizontal])
        size.Height -= ScrollBarSize(sbHorizontal);
    return {std::max(size.Width, 0), std::max(size.Height, 0)};
}

void TCustomControl::SetBorder(bool border) {
    if (fBorder == border)
        return;
    fBorder = border;
    update();
    ClientSizeChanged();
}

TPoint TCustomControl::ToClient(QPointF widgetPoint) const {
    const double ratio = devicePixelRatioF();
    return {int(std::floor(widgetPoint.x() * ratio)) - BorderWidth(),
            int(std::floor(widgetPoint.y() * ratio)) - BorderWidth()};
}

QRect TCustomControl::ToWidget(const QRect& client) const {
    const double ratio = devicePixelRatioF();
    const QRectF device = QRectF(client).translated(BorderWidth(), BorderWidth());
    return QRectF(device.topLeft() / ratio, device.size() / ratio).toAlignedRect();
}

TPoint TCustomControl::ClientToScreen(TPoint point) const {
    const double ratio = devicePixelRatioF();
    const QPointF widget((point.X + BorderWidth()) / ratio, (point.Y + BorderWidth()) / ratio);
    const QPointF screen = mapToGlobal(widget) * ratio;
    return {int(std::lround(screen.x())), int(std::lround(screen.y()))};
}

TPoint TCustomControl::ScreenToClient(TPoint point) const {
    return ToClient(mapFromGlobal(QPointF(point.X, point.Y) / devicePixelRatioF()));
}

TPoint TCustomControl::MousePos() const {
    return ToClient(mapFromGlobal(QPointF(QCursor::pos())));
}

void TCustomControl::ClientSizeChanged() {
    PlaceScrollBars();
    if (fLastClientSize == ClientSize())
        return;
    fLastClientSize = ClientSize();
    Resized();
}

// Drawing

TCanvas& TCustomControl::Canvas() {
    return *fCanvas;
}

void TCustomControl::Invalidate() {
    InvalidateRect(ClientRect());
}

void TCustomControl::InvalidateRect(const TRect& rect) {
    const TRect inside = Intersection(rect, ClientRect());
    if (inside.IsEmpty())
        return;
    fInvalid += inside.ToQt();
    update(ToWidget(inside.ToQt()));
}

void TCustomControl::Repaint() {
    if (!fPainting && isVisible())
        repaint();
}

QRegion TCustomControl::PaintInvalid() {
    fFront->Image();
    if (fInvalid.isEmpty() || fPainting)
        return {};
    const QRegion invalid = fInvalid & ClientRect().ToQt();
    fInvalid = {};
    fPainting = true;
    fCanvas->SetClip(invalid);
    try {
        Paint();
    } catch (...) {
        ReportCaughtException();
    }
    fCanvas->SetClip(std::nullopt);
    fPainting = false;
    return invalid;
}

void TCustomControl::CopyFrom(const TBitmap& source, const TRect& rect) {
    const TRect whole{0, 0, source.Width(), source.Height()};
    const TRect part = Intersection(Intersection(rect, whole), fCanvas->ClipRect());
    if (part.IsEmpty())
        return;
    if (source.PixelFormat() != pf24bit) {
        fCanvas->DrawImage(part, source.AsImage(), part);
        return;
    }
    QImage front = fFront->Begin();
    // Only the pieces of the clip are copied. What lies between them was drawn over the last copy, and must
    // stay.
    for (const QRect& piece : fCanvas->Clip().value_or(QRegion(part.ToQt())) & part.ToQt())
        CopyRows(source, front, piece);
    fFront->End(part.ToQt());
}

void TCustomControl::paintEvent(QPaintEvent* event) {
    QRegion painted;
    for (const QRect& part : PaintInvalid())
        painted += ToWidget(part);
    if (const QRegion rest = painted - event->region(); !rest.isEmpty())
        update(rest);

    QPainter painter(this);
    painter.setClipRegion(event->region());
    painter.setCompositionMode(QPainter::CompositionMode_Source);
    const double ratio = devicePixelRatioF();
    painter.scale(1 / ratio, 1 / ratio);
    const int border = BorderWidth();
    const TSize client = ClientSize();
    if (border > 0) {
        const QRect outer(0, 0, Width(), Height());
        const QRegion frame = QRegion(outer) - QRegion(outer.adjusted(border, border, -border, -border));
        for (const QRect& side : frame)
            painter.fillRect(side, QColor(0x64, 0x64, 0x64));
    }
    if (fShown[sbHorizontal] && fShown[sbVertical])
        painter.fillRect(border + client.Width, border + client.Height, ScrollBarSize(sbVertical),
                         ScrollBarSize(sbHorizontal), palette().window());
    // Draws only the part that the screen needs, in whole device pixels.
    const QRect dirty = event->rect();
    const QRectF device(dirty.x() * ratio - border, dirty.y() * ratio - border, dirty.width() * ratio,
                        dirty.height() * ratio);
    const QRect part = device.toAlignedRect() & ClientRect().ToQt();
    if (!part.isEmpty())
        painter.drawImage(part.topLeft() + QPoint(border, border), fFront->Image(), part);
}

void TCustomControl::resizeEvent(QResizeEvent*) {
    try {
        ClientSizeChanged();
    } catch (...) {
        ReportCaughtException();
    }
}

// Scroll bars

int TCustomControl::ScrollBarSize(TScrollBarKind kind) const {
    const QSize hint = fBars[kind]->sizeHint();
    return int(std::lround((kind == sbHorizontal ? hint.height() : hint.width()) * devicePixelRatioF()));
}

void TCustomControl::PlaceScrollBars() {
    const double ratio = devicePixelRatioF();
    const TSize client = ClientSize();
    const auto place = [&](TScrollBarKind kind, int x, int y, int width, int height) {
        fBars[kind]->setGeometry(QRectF(x / ratio, y / ratio, width / ratio, height / ratio).toRect());
        fBars[kind]->setVisible(fShown[kind]);
    };
    const int border = BorderWidth();
    place(sbHorizontal, border, border + client.Height, client.Width, ScrollBarSize(sbHorizontal));
    place(sbVertical, border + client.Width, border, ScrollBarSize(sbVertical), client.Height);
}

void TCustomControl::ShowScrollBar(TScrollBarKind kind, bool shown) {
    if (fShown[kind] == shown)
        return;
    fShown[kind] = shown;
    update();
    ClientSizeChanged();
}

void TCustomControl::SetScrollInfo(TScrollBarKind kind, int maximum, int page, int position) {
    QScrollBar& bar = *fBars[kind];
    // Qt's maximum is the last position of the thumb, not the end of the range.
    bar.setRange(0, std::max(maximum - std::max(page, 1) + 1, 0));
    bar.setPageStep(std::max(page, 1));
    SetScrollPos(kind, position);
}

void TCustomControl::SetScrollPos(TScrollBarKind kind, int position) {
    QScrollBar& bar = *fBars[kind];
    fScrollPos[kind] = std::clamp(position, bar.minimum(), bar.maximum());
    // A thumb that the user is dragging stays there until it is released.
    if (!bar.isSliderDown())
        bar.setValue(fScrollPos[kind]);
}

void TCustomControl::EnableScrollBar(TScrollBarKind kind, bool enabled) {
    fBars[kind]->setEnabled(enabled);
}

void TCustomControl::ScrollBarAction(TScrollBarKind kind, int action) {
    auto& bar = static_cast<TBar&>(*fBars[kind]);
    const int wanted = bar.sliderPosition();
    TScrollCode code = scTrack;
    switch (action) {
    case QAbstractSlider::SliderSingleStepAdd:
        code = scLineDown;
        break;
    case QAbstractSlider::SliderSingleStepSub:
        code = scLineUp;
        break;
    case QAbstractSlider::SliderPageStepAdd:
        code = scPageDown;
        break;
    case QAbstractSlider::SliderPageStepSub:
        code = scPageUp;
        break;
    case QAbstractSlider::SliderToMinimum:
        code = scTop;
        break;
    case QAbstractSlider::SliderToMaximum:
        code = scBottom;
        break;
    case QAbstractSlider::SliderMove:
        code = bar.isSliderDown() ? scTrack : scPosition;
        break;
    case ThumbLetGo:
        code = scPosition;
        break;
    default:
        return;
    }
    const QPointer<TCustomControl> alive(this);
    bar.Tell([&] { ScrollBarMoved(kind, code, wanted); });
    if (alive && action == ThumbLetGo)
        bar.Tell([&] { ScrollBarMoved(kind, scEndScroll, 0); });
    // Qt moves the thumb by itself, so it goes back to where the control put it.
    if (alive)
        SetScrollPos(kind, fScrollPos[kind]);
}

void TCustomControl::ScrollBarMoved(TScrollBarKind, TScrollCode, int) {}

// Messages and window

void TCustomControl::WndProc(const TMessage&) {}

void TCustomControl::FocusChanged(bool) {}

QSize TCustomControl::sizeHint() const {
    return {105, 105};
}

}
