#include "bitmap/shapes/shapes.h"

namespace pixolan {

// clang-format off
static constexpr const char* ShapeNames[] = {
    "Ellipse", "Half Ellipse", "Quarter Ellipse", "Ellipse Segment", "Rectangle", "Round Rectangle",
    "Triangle", "Corner", "Diamond", "Pentagon", "Hexagon", "Heptagon", "Octagon", "Custom Shape",
    "5-Point Star", "6-Point Star", "Custom Star", "Arrow Left", "Arrow Right", "Arrow Up", "Arrow Down",
    "Arrow Left and Right", "Arrow Up and Down", "Arrow NW", "Arrow NE", "Arrow SW", "Arrow SE",
    "Fat Arrow Left", "Fat Arrow Right", "Fat Arrow Up", "Fat Arrow Down", "Shooting Arrow NW",
    "Shooting Arrow NE", "Shooting Arrow SW", "Shooting Arrow SE", "Lightning Left", "Lightning Right",
    "Explosion", "Custom Explosion", "Cross", "Heart", "Double Heart", "Cloud", "Moon",
    "Left Speech Bubble In", "Left Speech Bubble Out", "Right Speech Bubble In",
    "Right Speech Bubble Out", "Left Caption Bubble In", "Left Caption Bubble Out",
    "Right Caption Bubble In", "Right Caption Bubble Out", "Left Thought Bubble", "Right Thought Bubble",
    "Shield", "Badge", "Name Plate", "Frame", "Narrow Frame", "Fat Frame", "Circular Frame", "Pin Left",
    "Pin Right", "Marker", "Rain Drop", "Banner", "Female", "Male", "Music", "Power", "Smile", "Rainbow",
    "Candy", "Sun", "Brooch", "Cog", "Cog 2", "Custom Cog", "Asterisk", "Custom Asterisk", "Clover",
    "Flower", "Flower 2", "Custom Flower", "Radiance", "Custom Radiance", "Custom Radiance 2", "Splat",
    "Crown", "Envelope", "Hand Pointing Left", "Hand Pointing Right", "Tag Left", "Tag Right", "Tag Up",
    "Tag Down", "Shopping Tag Left", "Shopping Tag Right", "Shopping Tag Up", "Shopping Tag Down",
    "Chevron Left", "Chevron Right", "Chevron Up", "Chevron Down", "Simple Arrow Left",
    "Simple Arrow Right", "Simple Arrow Up", "Simple Arrow Down", "Simple Arrow NW", "Simple Arrow NE",
    "Simple Arrow SW", "Simple Arrow SE", "Flag", "Dinosaur", "Pine Tree", "Palm Tree", "Balloon",
    "Gladiator", "Link", "Earth", "Magnifying Glass", "Zoom In", "Zoom Out", "Pan",
};
// clang-format on
static_assert(std::size(ShapeNames) == pxsPan + 1);

QString GetShapeName(TPXShape shape) {
    return shape <= pxsPan ? QString::fromLatin1(ShapeNames[shape]) : QString();
}

}
