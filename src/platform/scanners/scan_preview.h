// The bed of a scanner with the last preview, and a frame to drag over it.
#pragma once

#include <functional>

#include <QImage>
#include <QWidget>

#include "platform/events.h"

namespace pixolan {

// Sizes and areas are in inches.
class TScanPreview : public QWidget, public TEventSource {
public:
    explicit TScanPreview(QWidget* parent = nullptr);

    void SetBed(QSizeF bed, const QRectF& area);
    // Of the whole bed.
    void SetPicture(const QImage& picture);
    // When the user lets go. A click beside the frame gives the whole bed.
    std::function<void(const QRectF& area)> OnAreaChosen;

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    QTransform BedToWidget() const;
    QPointF OnBed(QPointF position) const;
    // What a press there would drag: some edges, all four, or none.
    Qt::Edges EdgesAt(QPointF position) const;

    QSizeF fBed;
    QRectF fArea;
    QImage fPicture;
    Qt::Edges fDragged;
    QPointF fPress;
    QRectF fAreaAtPress;
};

}
