// Outlines that are lists of points.
#include "bitmap/shapes/shape_outlines.h"
#include "foundation/geometry/geometry.h"

namespace pixolan {

namespace {

// The last point repeats the first, so the outline is closed even when it is drawn as a plain
// polyline. Several later tables leave that point out, and their last edge exists only if the path
// is closed.
constexpr TDPoint RectanglePoints[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};
constexpr TDPoint Triangle[] = {{0.5, 0}, {1, 1}, {0, 1}, {0.5, 0}};
constexpr TDPoint Corner[] = {{0, 0}, {1, 0}, {0, 1}, {0, 0}};
constexpr TDPoint Diamond[] = {{0.5, 0}, {1, 0.5}, {0.5, 1}, {0, 0.5}, {0.5, 0}};
// Tips and dents alternate, starting at the top tip, so moving one tip changes just the two edges
// that meet in it.
constexpr TDPoint Star5[] = {{0.5, 0},  {0.62, 0.38}, {1, 0.38}, {0.7, 0.62},  {0.81, 1}, {0.5, 0.77},
                             {0.19, 1}, {0.31, 0.62}, {0, 0.38}, {0.39, 0.38}, {0.5, 0}};
// The side tips stand at x = 0.1 and 0.9, so this star fills the full height of the unit box but
// only 0.8 of its width. Scaling it to a target leaves a margin at the left and right.
constexpr TDPoint Star6[] = {{0.5, 0},      {0.625, 0.25}, {0.9, 0.25},   {0.75, 0.5}, {0.9, 0.75},
                             {0.625, 0.75}, {0.5, 1},      {0.375, 0.75}, {0.1, 0.75}, {0.25, 0.5},
                             {0.1, 0.25},   {0.375, 0.25}, {0.5, 0}};
// The tip is at y = 0, so y grows downwards. The list starts and ends at the foot of the shaft
// without repeating a point: the bottom edge from (0.67, 1) to (0.33, 1) comes from closing the
// path.
constexpr TDPoint ArrowUp[] = {{0.33, 1}, {0.33, 0.4}, {0, 0.4}, {0.5, 0}, {1, 0.4}, {0.67, 0.4}, {0.67, 1}};
// The head matches that of ArrowUp, but the shaft is 0.84 - 0.16 = 0.68 wide instead of 0.34.
constexpr TDPoint FatArrowUp[] = {{0.16, 1}, {0.16, 0.4}, {0, 0.4}, {0.5, 0},
                                  {1, 0.4},  {0.84, 0.4}, {0.84, 1}};
// Each head takes 0.3 of the height, which leaves the shaft from y = 0.3 to 0.7. The edge from (1,
// 0.3) back to the upper tip is implied.
constexpr TDPoint DoubleArrow[] = {{0.5, 0}, {0, 0.3}, {0.33, 0.3}, {0.33, 0.7}, {0, 0.7},
                                   {0.5, 1}, {1, 0.7}, {0.67, 0.7}, {0.67, 0.3}, {1, 0.3}};
// The outline is symmetric about the diagonal: (0.4, 0) pairs with (0, 0.4), and (1, 0.8) with
// (0.8, 1). Exchanging x and y therefore gives the same arrow, and the other three corners can be
// reached by mirroring alone. Keep the pairs equal when changing a point.
constexpr TDPoint ArrowNW[] = {{0, 0},   {0.4, 0},   {0.3, 0.1}, {1, 0.8},
                               {0.8, 1}, {0.1, 0.3}, {0, 0.4},   {0, 0}};
constexpr TDPoint Cross[] = {{0.33, 0},    {0.67, 0},    {0.67, 0.33}, {1, 0.33},    {1, 0.67},
                             {0.67, 0.67}, {0.67, 1},    {0.33, 1},    {0.33, 0.67}, {0, 0.67},
                             {0, 0.33},    {0.33, 0.33}, {0.33, 0}};
// Corners and edge centres touch the box, and the points between them are set in by 0.125. The
// path has to be closed from (0.125, 0.25) to (0, 0) to complete the left side.
constexpr TDPoint Shield[] = {{0, 0},   {0.25, 0.125}, {0.5, 0}, {0.75, 0.125}, {1, 0},   {0.875, 0.25},
                              {1, 0.5}, {0.875, 0.75}, {1, 1},   {0.75, 0.875}, {0.5, 1}, {0.25, 0.875},
                              {0, 1},   {0.125, 0.75}, {0, 0.5}, {0.125, 0.25}};
constexpr TDPoint Badge[] = {{0.25, 0}, {0.75, 0}, {1, 0.25}, {0.5, 1}, {0, 0.25}, {0.25, 0}};
constexpr TDPoint TagUp[] = {{0.5, 0}, {1, 0.2}, {1, 1}, {0, 1}, {0, 0.2}, {0.5, 0}};
// The first five points go round the box, and the rest trace the flap as a band 0.005 high, along
// its upper edge and back along its lower one. The band runs in the opposite sense to the box, so
// both the even-odd and the winding rule leave it out of the fill, and it shows as a thin line.
constexpr TDPoint Envelope[] = {{0, 0},     {0, 1}, {1, 1},     {1, 0},       {0, 0},
                                {0.5, 0.6}, {1, 0}, {1, 0.005}, {0.5, 0.605}, {0, 0.005}};
// A bent band: the outer edge has its peak at y = 0 and the inner edge at 0.4021. The edge from
// (0, 0.7762) to the peak is implied.
constexpr TDPoint ChevronUp[] = {{0.5, 0}, {1, 0.7762}, {0.9001, 1}, {0.5, 0.4021}, {0.0999, 1}, {0, 0.7762}};
// The ends of the head are cut at 45 degrees: from (1, 0.5) to (0.7878, 0.7122) both coordinates
// change by 0.2122, a length of 0.3. That equals the shaft width, 0.65 - 0.35, so all strokes look
// equally thick in a square target.
constexpr TDPoint SimpleArrowUp[] = {{0.5, 0},  {1, 0.5},       {0.7878, 0.7122}, {0.65, 0.5742}, {0.65, 1},
                                     {0.35, 1}, {0.35, 0.5742}, {0.2122, 0.7122}, {0, 0.5}};
// Symmetric about the diagonal like ArrowNW. The sides of the shaft lie at x - y = 0.2122 and
// -0.2122, which makes it 0.4244 / 1.4142 = 0.3 thick, the same as the two arms of the head.
constexpr TDPoint SimpleArrowNW[] = {{0, 0},      {1, 0},        {1, 0.3}, {0.5122, 0.3}, {1, 0.7878},
                                     {0.7878, 1}, {0.3, 0.5122}, {0.3, 1}, {0, 1}};
// The lower tip lies at (0, 1). Mirroring x moves it to (1, 1), which is enough to turn the bolt
// to the other side.
constexpr TDPoint Lightning[] = {{1, 0.19},    {0.61, 0.01}, {0.41, 0.29}, {0.49, 0.31},
                                 {0.23, 0.55}, {0.33, 0.6},  {0, 1},       {0.51, 0.69},
                                 {0.46, 0.65}, {0.78, 0.45}, {0.66, 0.39}, {1, 0.19}};
constexpr TDPoint Explosion[] = {{0.33, 0},    {0.5, 0.26},  {0.62, 0.11}, {0.67, 0.28}, {0.99, 0.1},
                                 {0.78, 0.35}, {1, 0.39},    {0.84, 0.54}, {0.99, 0.66}, {0.75, 0.64},
                                 {0.78, 0.81}, {0.65, 0.71}, {0.61, 1},    {0.51, 0.69}, {0.38, 0.89},
                                 {0.35, 0.66}, {0.17, 0.83}, {0.22, 0.59}, {0, 0.61},    {0.19, 0.48},
                                 {0.04, 0.37}, {0.22, 0.34}, {0.16, 0.2},  {0.35, 0.25}, {0.33, 0.01}};
// The points after (0, 0) are those before it in reverse order with x and y exchanged, for example
// (0.15, 0.3) and (0.3, 0.15). An edit to the feathers or the head on one side needs its
// counterpart on the other, or the arrow becomes lopsided.
constexpr TDPoint ShootingArrowNW[] = {
    {0.85, 1},      {0.8, 0.95},    {0.8, 0.85}, {0.775, 0.825}, {0.775, 0.925}, {0.725, 0.875},
    {0.725, 0.775}, {0.7, 0.75},    {0.7, 0.85}, {0.65, 0.8},    {0.65, 0.7},    {0.15, 0.2},
    {0.15, 0.3},    {0, 0.15},      {0, 0},      {0.15, 0},      {0.3, 0.15},    {0.2, 0.15},
    {0.7, 0.65},    {0.8, 0.65},    {0.85, 0.7}, {0.75, 0.7},    {0.775, 0.725}, {0.875, 0.725},
    {0.925, 0.775}, {0.825, 0.775}, {0.85, 0.8}, {0.95, 0.8},    {1, 0.85},      {0.85, 0.85},
    {0.85, 1}};
// Negative values keep their distance from the nearer corner.
constexpr TDPoint NamePlate[] = {{0, 0}, {-0.24, 0}, {-0.24, -0.12}, {-0.76, -0.12}, {-0.76, 0},
                                 {1, 0}, {1, -0.24}, {-0.88, -0.24}, {-0.88, -0.76}, {1, -0.76},
                                 {1, 1}, {-0.76, 1}, {-0.76, -0.88}, {-0.24, -0.88}, {-0.24, 1},
                                 {0, 1}, {0, -0.76}, {-0.12, -0.76}, {-0.12, -0.24}, {0, -0.24},
                                 {0, 0}};

constexpr TCurvedPoint Banner[] = {{0, 0, 0.15}, {3, 0.5, 0.15}, {-3, 1, 0.15},
                                   {0, 1, 0.85}, {3, 0.5, 0.85}, {-3, 0, 0.85}};
// The cloth is a wave like that of Banner, attached to a pole 0.02 wide. The pole's left side,
// from (0, 1) up to (0, 0.08), is the implied closing edge.
constexpr TCurvedPoint Flag[] = {{0, 0, 0.08},     {0, 0.02, 0.08}, {5, 0.52, 0.08},
                                 {-5, 1, 0.08},    {0, 1, 0.52},    {5, 0.52, 0.52},
                                 {-5, 0.02, 0.52}, {0, 0.02, 1},    {0, 0, 1}};
// The first figure is an open ring about (0.5, 0.55): six arcs at radius 0.45, a straight step
// inwards, then six arcs back at radius 0.31. The way back has the opposite direction and so the
// opposite sign. PathClose in X and Y is a marker, not a position: it ends a figure, and the next
// entry starts another. The second figure is a bar 0.14 wide, like the ring. Its half-round cap
// rises 0.07, from y = 0.07 to the top of the box.
constexpr TCurvedPoint Power[] = {{0, 0.7581, 0.1814},
                                  {-3.2286, 0.947, 0.4978},
                                  {-3.2286, 0.8362, 0.8492},
                                  {-3.2286, 0.5, 1},
                                  {-3.2286, 0.1638, 0.8492},
                                  {-3.2286, 0.053, 0.4978},
                                  {-3.2286, 0.2419, 0.1814},
                                  {0, 0.3222, 0.2961},
                                  {3.2286, 0.1921, 0.514},
                                  {3.2286, 0.2684, 0.7561},
                                  {3.2286, 0.5, 0.86},
                                  {3.2286, 0.7316, 0.7561},
                                  {3.2286, 0.8079, 0.514},
                                  {3.2286, 0.6778, 0.2961},
                                  {0, PathClose, PathClose},
                                  {0, 0.43, 0.07},
                                  {-1, 0.57, 0.07},
                                  {0, 0.57, 0.3},
                                  {0, 0.57, 0.4},
                                  {0, 0.57, 0.5},
                                  {-1, 0.43, 0.5},
                                  {0, 0.43, 0.3},
                                  {0, 0.43, 0.07},
                                  {0, PathClose, PathClose}};
// The finger points right, towards x = 0.93, and the three arcs with -1.2 below it are the folded
// fingers. The first point is repeated at the end, so the straight left edge is explicit.
constexpr TCurvedPoint HandPoint[] = {
    {0, 0, 0.34},       {0, 0.2, 0.34},     {0, 0.26, 0.25}, {0, 0.38, 0.03},  {-1.3, 0.47, 0.1},
    {0, 0.43, 0.32},    {0, 0.93, 0.32},    {-1, 0.93, 0.5}, {0, 0.62, 0.5},   {-1.2, 0.63, 0.66},
    {-1.2, 0.61, 0.82}, {-1.2, 0.57, 0.98}, {0, 0.33, 0.98}, {-3, 0.22, 0.92}, {0, 0.16, 0.88},
    {0, 0.05, 0.88},    {0, 0, 0.88},       {8, 0, 0.6},     {0, 0, 0.34}};
// The last entry repeats the first point because the closing edge is an arc, and a path that is
// merely closed would get a straight line there. The entries just before it cut a slit that
// narrows from 0.02 high at x = 0.01 to 0.005 at x = 0.08.
constexpr TCurvedPoint Dinosaur[] = {
    {0, 0, 0.3},      {-3, 0.05, 0.2},  {-3, 0.12, 0.155}, {-3, 0.2, 0.16},  {-2, 0.3, 0.26},
    {-9, 0.33, 0.46}, {3, 0.42, 0.5},   {-4, 0.57, 0.43},  {-4, 0.72, 0.5},  {4, 0.86, 0.66},
    {6, 1, 0.7},      {-4, 0.86, 0.78}, {-5, 0.74, 0.76},  {0, 0.74, 0.84},  {-40, 0.76, 0.97},
    {-2, 0.74, 1},    {0, 0.66, 1},     {0, 0.64, 0.84},   {4, 0.6, 0.82},   {0, 0.6, 0.97},
    {-2, 0.58, 1},    {0, 0.5, 1},      {0, 0.48, 0.84},   {4, 0.42, 0.82},  {0, 0.42, 0.97},
    {-2, 0.4, 1},     {0, 0.33, 1},     {0, 0.32, 0.82},   {-3, 0.24, 0.68}, {-9, 0.2, 0.4},
    {4, 0.17, 0.31},  {-3, 0.08, 0.34}, {-3, 0.03, 0.335}, {0, 0.01, 0.325}, {0, 0.08, 0.3},
    {0, 0.08, 0.295}, {0, 0.01, 0.305}, {-3, 0, 0.3}};
// Going down the right side, each tier is one arc with 5 out to its tip and two with -3 back in
// below it. The left side is walked upwards, so the two -3 arcs come before the arc with 5. The
// factor of -60 leaves the trunk's edge almost straight.
constexpr TCurvedPoint PineTree[] = {
    {0, 0.5, 0},       {5, 0.66, 0.2},     {-3, 0.62, 0.235}, {-3, 0.58, 0.21},  {5, 0.78, 0.42},
    {-3, 0.7, 0.455},  {-3, 0.62, 0.43},   {5, 0.9, 0.65},    {-3, 0.78, 0.685}, {-3, 0.66, 0.66},
    {5, 1, 0.86},      {-3, 0.785, 0.895}, {-3, 0.57, 0.87},  {0, 0.57, 1},      {0, 0.43, 1},
    {-60, 0.43, 0.87}, {-3, 0.215, 0.895}, {-3, 0, 0.86},     {5, 0.34, 0.66},   {-3, 0.22, 0.685},
    {-3, 0.1, 0.65},   {5, 0.38, 0.43},    {-3, 0.3, 0.455},  {-3, 0.22, 0.42},  {5, 0.42, 0.21},
    {-3, 0.38, 0.235}, {-3, 0.34, 0.2}};
// Each leaf is one arc out to its tip and one back, with factors of opposite sign. Since the
// direction also reverses, both arcs bend the same way and enclose a crescent. The first three
// leaves go out with a positive factor and the last four with a negative one, so they bend to
// opposite sides. The last arc is the trunk's left side and returns to the first point.
constexpr TCurvedPoint PalmTree[] = {
    {0, 0.46, 0.38}, {3, 0.14, 0.76},   {-1.7, 0.42, 0.32}, {4, 0, 0.46},      {-1.7, 0.44, 0.26},
    {5, 0.14, 0.08}, {-1.8, 0.5, 0.22}, {-2, 0.62, 0},      {4, 0.54, 0.24},   {-1.8, 0.94, 0.16},
    {5, 0.57, 0.28}, {-1.7, 1, 0.52},   {4, 0.57, 0.34},    {-1.7, 0.84, 0.8}, {3, 0.54, 0.4},
    {6, 0.62, 1},    {0, 0.44, 1},      {-6, 0.46, 0.38}};
// Six arcs with the same factor form the round body, and the short straight edges below it the
// knot. PathClose ends that figure before the string, which starts at (0.5, 0.65) and has no
// closing entry of its own.
constexpr TCurvedPoint Balloon[] = {{0, 0.4132, 0.5954},
                                    {-2.8546, 0.0409, 0.4188},
                                    {-2.8546, 0.0823, 0.1351},
                                    {-2.8546, 0.5, 0},
                                    {-2.8546, 0.9177, 0.1351},
                                    {-2.8546, 0.9591, 0.4188},
                                    {-2.8546, 0.5868, 0.5954},
                                    {0, 0.56, 0.61},
                                    {0, 0.6, 0.65},
                                    {0, 0.5, 0.64},
                                    {0, 0.4, 0.65},
                                    {0, PathClose, PathClose},
                                    {0, 0.5, 0.65},
                                    {3, 0.42, 0.82},
                                    {-3, 0.55, 1}};
constexpr TCurvedPoint Gladiator[] = {{0, 0.12, 1},
                                      {-9, 0.08, 0.5},
                                      {-1.02, 0.92, 0.5},
                                      {-9, 0.88, 1},
                                      {0, 0.57, 1},
                                      {0, 0.54, 0.68},
                                      {3, 0.8, 0.56},
                                      {2.5, 0.54, 0.58},
                                      {0, 0.46, 0.58},
                                      {2.5, 0.2, 0.56},
                                      {3, 0.46, 0.68},
                                      {0, 0.43, 1},
                                      {0, PathClose, PathClose},
                                      {0, 0.3, 0.11},
                                      {0, 0.34, 0},
                                      {0, 0.66, 0},
                                      {0, 0.7, 0.11},
                                      {0, 0.5, 0.075},
                                      {0, PathClose, PathClose}};
// Two links and the bar that joins them, each ended by PathClose. Within a link, a straight step
// leads from the outer loop to the inner one without a PathClose, and closing the figure runs back
// over the same step. The second link is the first one turned by 180 degrees: (0.0687, 0.5995)
// becomes (0.9313, 0.4005). The bar's ends are two arcs each, with -2, where the links use one
// with -1.
constexpr TCurvedPoint Link[] = {
    {0, 0.0687, 0.5995},  {0, 0.2014, 0.4668},       {-1, 0.5332, 0.7986},      {0, 0.4005, 0.9313},
    {-1, 0.0687, 0.5995}, {0, 0.1434, 0.6742},       {0, 0.2761, 0.5415},       {-1, 0.4585, 0.7239},
    {0, 0.3258, 0.8566},  {-1, 0.1434, 0.6742},      {0, PathClose, PathClose}, {0, 0.4668, 0.2014},
    {0, 0.5995, 0.0687},  {-1, 0.9313, 0.4005},      {0, 0.7986, 0.5332},       {-1, 0.4668, 0.2014},
    {0, 0.5415, 0.2761},  {0, 0.6742, 0.1434},       {-1, 0.8566, 0.3258},      {0, 0.7239, 0.4585},
    {-1, 0.5415, 0.2761}, {0, PathClose, PathClose}, {0, 0.3175, 0.5995},       {0, 0.5995, 0.3175},
    {-2, 0.6825, 0.3175}, {-2, 0.6825, 0.4005},      {0, 0.4005, 0.6825},       {-2, 0.3175, 0.6825},
    {-2, 0.3175, 0.5995}, {0, PathClose, PathClose}};
// The disc is three equal arcs between points 120 degrees apart on the circle of radius 0.5 about
// the centre, so they share one factor. The start is repeated because the third arc has to lead
// back to it. The patches that follow are separate figures with straight edges inside the disc.
// The first of them runs in the same sense as the disc, so it shows as a hole under the even-odd
// rule but not under the winding rule.
constexpr TCurvedPoint Earth[] = {{0, 0.5, 0},
                                  {-1.5774, 0.933, 0.75},
                                  {-1.5774, 0.067, 0.75},
                                  {-1.5774, 0.5, 0},
                                  {0, PathClose, PathClose},
                                  {0, 0.17, 0.2},
                                  {0, 0.27, 0.13},
                                  {0, 0.36, 0.1},
                                  {0, 0.4, 0.13},
                                  {0, 0.35, 0.17},
                                  {0, 0.41, 0.2},
                                  {0, 0.46, 0.26},
                                  {0, 0.41, 0.29},
                                  {0, 0.37, 0.33},
                                  {0, 0.34, 0.38},
                                  {0, 0.33, 0.43},
                                  {0, 0.3, 0.4},
                                  {0, 0.25, 0.41},
                                  {0, 0.26, 0.46},
                                  {0, 0.31, 0.47},
                                  {0, 0.33, 0.51},
                                  {0, 0.28, 0.5},
                                  {0, 0.22, 0.45},
                                  {0, 0.17, 0.39},
                                  {0, 0.14, 0.3},
                                  {0, PathClose, PathClose},
                                  {0, 0.34, 0.52},
                                  {0, 0.42, 0.53},
                                  {0, 0.47, 0.58},
                                  {0, 0.54, 0.62},
                                  {0, 0.51, 0.7},
                                  {0, 0.45, 0.76},
                                  {0, 0.41, 0.84},
                                  {0, 0.38, 0.93},
                                  {0, 0.35, 0.88},
                                  {0, 0.35, 0.76},
                                  {0, 0.31, 0.67},
                                  {0, 0.31, 0.59},
                                  {0, PathClose, PathClose},
                                  {0, 0.45, 0.05},
                                  {0, 0.56, 0.04},
                                  {0, 0.57, 0.08},
                                  {0, 0.52, 0.14},
                                  {0, 0.48, 0.17},
                                  {0, 0.46, 0.11},
                                  {0, PathClose, PathClose},
                                  {0, 0.68, 0.4},
                                  {0, 0.77, 0.37},
                                  {0, 0.84, 0.39},
                                  {0, 0.92, 0.41},
                                  {0, 0.97, 0.52},
                                  {0, 0.95, 0.63},
                                  {0, 0.9, 0.72},
                                  {0, 0.86, 0.8},
                                  {0, 0.81, 0.83},
                                  {0, 0.79, 0.72},
                                  {0, 0.78, 0.62},
                                  {0, 0.71, 0.58},
                                  {0, 0.65, 0.54},
                                  {0, 0.64, 0.46},
                                  {0, PathClose, PathClose},
                                  {0, 0.68, 0.36},
                                  {0, 0.68, 0.31},
                                  {0, 0.73, 0.3},
                                  {0, 0.71, 0.25},
                                  {0, 0.76, 0.21},
                                  {0, 0.78, 0.14},
                                  {0, 0.83, 0.13},
                                  {0, 0.9, 0.21},
                                  {0, 0.95, 0.3},
                                  {0, 0.98, 0.39},
                                  {0, 0.92, 0.38},
                                  {0, 0.86, 0.35},
                                  {0, 0.82, 0.36},
                                  {0, 0.8, 0.31},
                                  {0, 0.76, 0.33},
                                  {0, 0.73, 0.36},
                                  {0, PathClose, PathClose},
                                  {0, 0.69, 0.24},
                                  {0, 0.71, 0.19},
                                  {0, 0.73, 0.23},
                                  {0, 0.72, 0.26},
                                  {0, PathClose, PathClose},
                                  {0, 0.58, 0.13},
                                  {0, 0.6, 0.11},
                                  {0, 0.64, 0.11},
                                  {0, 0.66, 0.13},
                                  {0, 0.64, 0.14},
                                  {0, 0.6, 0.145},
                                  {0, PathClose, PathClose}};

}

// The spans refer to constant arrays with static lifetime, so callers may keep them and must not
// free them. A span's length includes the repeated first point where a table has one. No shape has
// an entry both here and in CurvedShapeTable, so the two can be asked in either order.
std::span<const TDPoint> ShapeTable(TPXShape shape) {
    switch (shape) {
    case pxsRectangle:
        return RectanglePoints;
    case pxsTriangle:
        return Triangle;
    case pxsCorner:
        return Corner;
    case pxsDiamond:
        return Diamond;
    case pxsStar5:
        return Star5;
    case pxsStar6:
        return Star6;
    case pxsCross:
        return Cross;
    case pxsShield:
        return Shield;
    case pxsBadge:
        return Badge;
    case pxsEnvelope:
        return Envelope;
    // One table serves four directions through the flags of TShapeOutline. The tip (0.5, 0) goes
    // to (0.5, 1) with MirrorY, to (0, 0.5) with SwapAxes, and to (1, 0.5) with both, as mirroring
    // comes first. The table itself holds only the upward arrow.
    case pxsArrowLeft:
    case pxsArrowRight:
    case pxsArrowUp:
    case pxsArrowDown:
        return ArrowUp;
    case pxsFatArrowLeft:
    case pxsFatArrowRight:
    case pxsFatArrowUp:
    case pxsFatArrowDown:
        return FatArrowUp;
    // The table stands upright, so the horizontal arrow needs x and y exchanged. Mirroring would
    // change nothing, as both ends are alike.
    case pxsArrowLeftRight:
    case pxsArrowUpDown:
        return DoubleArrow;
    case pxsArrowNW:
    case pxsArrowNE:
    case pxsArrowSW:
    case pxsArrowSE:
        return ArrowNW;
    case pxsShootingArrowNW:
    case pxsShootingArrowNE:
    case pxsShootingArrowSW:
    case pxsShootingArrowSE:
        return ShootingArrowNW;
    case pxsLightningLeft:
    case pxsLightningRight:
        return Lightning;
    case pxsExplosion:
        return Explosion;
    // This is the one point table with negative coordinates. They are distances from a corner, so
    // they have to be resolved before the points are scaled like the others.
    case pxsNamePlate:
        return NamePlate;
    case pxsTagLeft:
    case pxsTagRight:
    case pxsTagUp:
    case pxsTagDown:
        return TagUp;
    case pxsChevronLeft:
    case pxsChevronRight:
    case pxsChevronUp:
    case pxsChevronDown:
        return ChevronUp;
    case pxsSimpleArrowLeft:
    case pxsSimpleArrowRight:
    case pxsSimpleArrowUp:
    case pxsSimpleArrowDown:
        return SimpleArrowUp;
    case pxsSimpleArrowNW:
    case pxsSimpleArrowNE:
    case pxsSimpleArrowSW:
    case pxsSimpleArrowSE:
        return SimpleArrowNW;
    // An empty span is a normal answer, not an error: it also covers the shapes that are in
    // CurvedShapeTable. Callers have to check for it before they read a first point.
    default:
        return {};
    }
}

// Returned entries still hold factors and PathClose markers, so they cannot be used as plain
// points: arcs have to be expanded and markers kept out of any scaling.
std::span<const TCurvedPoint> CurvedShapeTable(TPXShape shape) {
    switch (shape) {
    case pxsBanner:
        return Banner;
    case pxsPower:
        return Power;
    case pxsHandPointLeft:
    case pxsHandPointRight:
        return HandPoint;
    case pxsFlag:
        return Flag;
    case pxsDinosaur:
        return Dinosaur;
    case pxsPineTree:
        return PineTree;
    case pxsPalmTree:
        return PalmTree;
    case pxsBalloon:
        return Balloon;
    case pxsGladiator:
        return Gladiator;
    case pxsLink:
        return Link;
    case pxsEarth:
        return Earth;
    default:
        return {};
    }
}

// A smaller result means fewer points for each arc, whatever its factor. With a quality of 10
// degrees for each point, 180 gives about 18 points, 60 about 6 and 30 about 3.
int CurvedShapeDegrees(TPXShape shape) {
    switch (shape) {
    case pxsLink:
        return 30;
    case pxsPower:
    case pxsDinosaur:
    case pxsPineTree:
    case pxsPalmTree:
        return 60;
    case pxsHandPointLeft:
    case pxsHandPointRight:
    case pxsBalloon:
    case pxsGladiator:
        return 90;
    // Of the shapes with a curved table, Banner, Flag and Earth end up here. So does every shape
    // without one, for which the number says nothing; a new curved table also gets 180 unless it
    // is given a case.
    default:
        return 180;
    }
}

}
