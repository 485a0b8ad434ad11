/*
 * Keeps the DICOM tags about frames, pixel sizes and orientation in step with a picture that was
 * turned or cut down to fewer frames. TurnInPatient drops what refers to old pixels, corrects the
 * pixel sizes, reads and deletes the old place, and writes a new one if the change consists of
 * quarter turns, mirroring or shifts. FitGroupsToFrames handles the sequences of group 0x5200 and,
 * for a single frame, lifts their values to the top level, where TurnInPatient looks for them.
 */
#include "codecs/dicom/patient_place.h"

#include <cmath>
#include <utility>
#include <vector>

#include <QTransform>

#include "bitmap/metadata/dicom_tags.h"
#include "bitmap/pixels/turns.h"
#include "codecs/dicom/dicom_image.h"

namespace pixolan {

// Unreadable parts count as 0, and an empty text gives one 0 rather than no number. Callers
// therefore compare the size with the 6 or 3 numbers they need.
static std::vector<double> NumbersOf(const TPXDicomTags& tags, uint16_t element) {
    std::vector<double> numbers;
    for (const QString& text : tags.GetTagString(0x0020, element).split('\\'))
        numbers.push_back(text.trimmed().toDouble());
    return numbers;
}

static void SetNumbers(TPXDicomTags& tags, uint16_t element, const std::vector<double>& numbers) {
    QStringList texts;
    for (const double number : numbers)
        texts += QString::number(number + 0.0, 'g', 9); // the sum has no negative zero
    tags.SetTagString(0x0020, element, texts.join('\\'));
}

// Returns the opposite of a direction such as "L", or "AH" for one between two, or an empty text.
static QString OppositeOf(const QString& direction) {
    // Opposites sit side by side, so flipping the lowest bit of an index finds the partner: P at 3
    // gives A at 2, and AH becomes PF.
    constexpr QStringView letters = u"LRAPHF";
    QString opposite;
    for (const QChar letter : direction)
        if (const qsizetype index = letters.indexOf(letter); index >= 0)
            opposite += letters[index ^ 1];
    // An unknown letter adds nothing, which makes the result shorter and so rejects the whole
    // direction.
    return opposite.size() == direction.size() ? opposite : QString();
}

// Makes the lengths down and across of a pixel, at the detector or on a scanned film, fit the picture as it
// is now. The spacing in the body follows the resolution.
static void FitSidesOfPixels(TPXDicomTags& tags, const TPXTurns& turns) {
    constexpr uint16_t AtDetector = 0x1164, OnFilm = 0x2010;
    const auto shrunk = [](const QString& side, double growth) {
        return growth == 1 ? side : QString::number(side.toDouble() / growth, 'g', 9);
    };
    for (const uint16_t element : {AtDetector, OnFilm}) {
        QStringList sides = tags.GetTagString(0x0018, element).trimmed().split('\\');
        if (sides.size() != 2)
            continue;
        // The tags name the length down first. The exchange comes before the division because
        // Growth is measured along the axes of the turned picture.
        if (turns.Quarters % 2)
            sides.swapItemsAt(0, 1);
        tags.SetTagString(0x0018, element,
                          shrunk(sides[0], turns.Growth.Y) + '\\' + shrunk(sides[1], turns.Growth.X));
    }
}

void FitGroupsToFrames(TPXDicomTags& tags, int frame, int framesCount) {
    constexpr uint16_t OfAllFrames = 0x9229, OfEachFrame = 0x9230;
    if (framesCount > 1) {
        if (const TPXDicomItems* items = tags.GetTagChildren(0x5200, OfEachFrame);
            items && int(items->size()) != framesCount)
            tags.DeleteTag(0x5200, OfEachFrame);
        return;
    }
    // The shared values come first and those of the frame after them. A negative frame counts as
    // the first, and an index past the items is skipped.
    for (const auto& [groups, index] : {std::pair(OfAllFrames, 0), {OfEachFrame, std::max(frame, 0)}}) {
        const TPXDicomItems* items = tags.GetTagChildren(0x5200, groups);
        if (!items || index >= int(items->size()))
            continue;
        TPXDicomTags ofFrame = (*items)[index];
        for (const auto& [group, element] : {std::pair(0x0028, 0x9110), {0x0020, 0x9113}, {0x0020, 0x9116}})
            if (const TPXDicomItems* values = ofFrame.GetTagChildren(uint16_t(group), uint16_t(element)))
                for (const TPXDicomTags& value : *values)
                    for (int i = 0; i < value.Count(); ++i)
                        tags.CopyTag(value, i);
    }
    tags.DeleteGroup(0x5200);
}

// Removes what refers to the old pixels: the scales of ultrasound regions, the edges of the shutter and of
// the collimator, and the overlays.
static void RemovePlacesInPicture(TPXDicomTags& tags) {
    constexpr int FirstEdge = 0x1600, LastEdge = 0x1720, FirstOverlay = 0x6000, LastOverlay = 0x60FE;
    tags.DeleteTag(0x0018, 0x6011);
    for (int element = FirstEdge; element <= LastEdge; ++element)
        tags.DeleteTag(0x0018, uint16_t(element));
    for (int group = FirstOverlay; group <= LastOverlay; group += 2)
        tags.DeleteGroup(uint16_t(group));
}

void TurnInPatient(TPXDicomTags& tags, const TPXTurns& turns) {
    constexpr uint16_t Letters = 0x0020, Position = 0x0032, Directions = 0x0037;
    if (turns.Place.isIdentity() && turns.Picture == 0)
        return;
    RemovePlacesInPicture(tags);
    FitSidesOfPixels(tags, turns);
    // The first pixel, and the steps to its neighbours, in pixels of the picture that was read
    const QTransform back = turns.Place.inverted();
    // Pixel centres lie at halves. For a picture 100 wide that was mirrored sideways, the first
    // pixel comes from (99.5, 0.5) and `across` is (-1, 0).
    const QPointF first = back.map(QPointF(0.5, 0.5)), across = back.map(QPointF(1.5, 0.5)) - first,
                  down = back.map(QPointF(0.5, 1.5)) - first;
    // Accepts a step of one pixel along one axis, such as (0, -1). Scaling by 2 gives (0.5, 0) and
    // is refused, as is a slanted step.
    const auto isWholeStep = [](QPointF step) {
        return std::abs(step.manhattanLength() - 1) < 1e-6 && std::abs(step.x() * step.y()) < 1e-6;
    };
    const bool isOnlyTurned =
        turns.Picture == 0 && turns.Place.isAffine() && isWholeStep(across) && isWholeStep(down);

    TDicomImage image;
    image.TakeFrom(tags, 0);
    const std::vector<double> directions = NumbersOf(tags, Directions);
    std::vector<double> position = NumbersOf(tags, Position);
    const QStringList letters = tags.GetTagString(0x0020, Letters).trimmed().split('\\');
    // The old values were read above and go now, so that each return below leaves no outdated
    // place behind.
    for (const uint16_t element : {Letters, uint16_t(0x0030), Position, uint16_t(0x0035), Directions})
        tags.DeleteTag(0x0020, element);
    for (uint16_t functionalGroups : {0x9229, 0x9230})
        if (TPXDicomItems* items = tags.GetTagChildren(0x5200, functionalGroups))
            for (TPXDicomTags& item : *items) {
                item.DeleteTag(0x0020, 0x9113);
                item.DeleteTag(0x0020, 0x9116);
            }
    if (!isOnlyTurned)
        return;

    // A step along x takes the letter of the old rows, one along y that of the old columns, and a
    // negative step its opposite: L\P mirrored sideways becomes R\P.
    const auto lettersOf = [&](QPointF step) {
        const QString& old = letters[std::abs(step.x()) > 0.5 ? 0 : 1];
        return step.x() + step.y() > 0 ? old : OppositeOf(old);
    };
    if (letters.size() == 2 && !lettersOf(across).isEmpty() && !lettersOf(down).isEmpty())
        tags.SetTagString(0x0020, Letters, lettersOf(across) + '\\' + lettersOf(down));
    if (directions.size() != 6)
        return;
    // Each new direction mixes the old two with weights 0, 1 or -1, so 1\0\0\0\1\0 mirrored
    // sideways gives -1\0\0\0\1\0.
    std::vector<double> turned;
    for (const QPointF step : {across, down})
        for (size_t axis = 0; axis < 3; ++axis)
            turned.push_back(step.x() * directions[axis] + step.y() * directions[axis + 3]);
    SetNumbers(tags, Directions, turned);
    if (position.size() != 3 || image.PixelSpacing.X <= 0)
        return;
    // `first` counts pixels of the old picture, so after a quarter turn the spacings must go back
    // to the old axes.
    if (std::abs(across.x()) < 0.5) // the spacing is already that of the turned picture
        std::swap(image.PixelSpacing.X, image.PixelSpacing.Y);
    // The position is that of the first pixel's centre, hence the 0.5. In the mirrored example
    // with a spacing of 0.5, it moves 99 * 0.5 = 49.5 along the old rows.
    for (size_t axis = 0; axis < 3; ++axis)
        position[axis] += (first.x() - 0.5) * image.PixelSpacing.X * directions[axis] +
                          (first.y() - 0.5) * image.PixelSpacing.Y * directions[axis + 3];
    SetNumbers(tags, Position, position);
}

}
