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
    // The picture must show the whole bed.
    void SetPicture(const QImage& picture);
    // Called when the user releases the frame. A click beside the frame chooses the whole bed.
    std::function<void(const QRectF& area)> OnAreaChosen;

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    QTransform BedToWidget() const;
    QPointF OnBed(QPointF position) const;
    // Returns the edges that a press at this position would drag: some, all four, or none.
    Qt::Edges EdgesAt(QPointF position) const;

    QSizeF fBed;
    QRectF fArea;
    QImage fPicture;
    Qt::Edges fDragged;
    QPointF fPress;
    QRectF fAreaAtPress;
};

}
