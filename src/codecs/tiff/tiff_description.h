// Descriptions in which laboratory programs tell how the pages of a file are arranged. These programs trust
// the descriptions more than the tags.
//
// Python's usual library writes the sides of its array into the description of the first page. They are wrong
// when the page gets another size, or stands alone. ImageJ writes the number of its planes, and then expects
// them one directly after the other. Here, each page follows its own tags.
#pragma once

#include <cstdint>

#include <QByteArray>

#include "foundation/definitions/records.h"

namespace pixolan {

struct TPXTurns;
struct TTIFFDirectory;
struct TTIFFTree;
struct TTIFFWrittenParts;

constexpr uint16_t DescriptionTag = 270;

// Returns the description adapted to a page whose file gets the other pages that `file` describes. It is
// empty if the old description gave sides other than those of this page.
QByteArray FittingDescription(const QByteArray& description, TSize page, int samplesPerPixel,
                              const TTIFFWrittenParts& file);
// Adapts the sides of the picture and of its pixels in the description of an OME file, for a picture that was
// turned and resized as `turns` tell. Returns other descriptions unchanged.
QByteArray OmeDescriptionAfter(QByteArray description, const TPXTurns& turns, TSize page);
// Does the same as FittingDescription with the description of a page.
void FitDescription(TTIFFDirectory& page, bool littleEndian, const TTIFFWrittenParts& file);
// Whether the description is one of ImageJ or OME, which tells the scale of all pages
bool DescribesStack(const QByteArray& description);
// Gives a page the description that only the first page of its file has. That of an OME file goes to the page
// that comes first now. That of an ImageJ stack goes to each page, as it names the unit of the resolution,
// but not to pages with another resolution, which come from elsewhere.
void TakeDescriptionOfStack(TTIFFDirectory& page, const TTIFFDirectory& first, bool isFirstNow);
// Gives a little-endian page that was turned with all others of its stack the description that it had.
void KeepDescriptionOfStack(TTIFFDirectory& turned, const TTIFFDirectory& page, const TPXTurns& turns);
// Whether ImageJ reads the page with this description as the first one of a stack. ImageJ doesn't accept
// pages that differ as a stack.
bool DescribesStackOfImageJ(const QByteArray& description);
bool IsOfStackOfImageJ(const TTIFFDirectory& page);
// Gives the first page what ImageJ expects there: description, scale, labels and notes of the stack that
// begins after it. Does nothing if the pages differ, or if the first one has another scale for measuring.
void LeadStackOfImageJ(TTIFFTree& file);
// Removes only the number of planes.
void ForgetPlanes(TTIFFDirectory& page);
// Writes the number of planes for channels whose pixels lie one directly after the other. ImageJ only shows
// their colours then.
void CountPlanes(TTIFFTree& file);
// Returns a description with which programs read the pages one by one.
QByteArray WithoutStack(QByteArray description);
// Does the same with the description of the first page if it isn't true for all pages.
void DivideUnlikePages(TTIFFTree& file);

}
