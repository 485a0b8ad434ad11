// PostScript documents of pictures, for writing only.
#pragma once

#include <memory>

namespace pixolan {

class TIOParams;
class TPSDocument;
class TPXBitmap;
class TStream;
struct TProgressRec;

void PsWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

// The same page by page.
std::unique_ptr<TPSDocument> BeginPSFile(TStream& stream, TIOParams& params);
void AddPSPage(TPSDocument& document, TStream& stream, TPXBitmap& bitmap, TIOParams& params,
               TProgressRec& progress);
void EndPSFile(std::unique_ptr<TPSDocument> document, TStream& stream);

}
