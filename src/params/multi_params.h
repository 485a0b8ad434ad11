// The parameters of the images of a list, one slot for each.
#pragma once

#include <memory>
#include <vector>

#include "params/io_params.h"

namespace pixolan {

enum TPXUpdateParamsOp : uint8_t {
    pxpuNone,
    pxpuInsert,
    pxpuDelete,
    pxpuMove,
    pxpuSwap,
    pxpuMoveGroup,
    pxpuClear,
    pxpuAllocate
};

// A slot stays empty until its parameters are asked for. They then copy the encoding of the previous image.
class TIOMultiParams {
public:
    struct TUpdate {
        TPXUpdateParamsOp Operation = pxpuNone;
        int Index = 0;
        int ParamEx = 0;
        std::vector<int> IndexGroup = {};
    };

    int Count() const { return int(fParamsList.size()); }
    // Returns nullptr for an index outside the list.
    TIOParams* GetParams(int index);
    void Assign(TIOMultiParams& source);
    void Clear() { fParamsList.clear(); }
    // Grows the list to at least `count` slots.
    void Allocate(int count);
    // Copies the encoding of the first image to all others.
    void DuplicateCompressionInfo(bool includePDFInfo);

    // Follows a change of the images:
    //   pxpuInsert, pxpuDelete   at `index`
    //   pxpuMove                 `index` to `paramEx`
    //   pxpuSwap                 `index` and `paramEx`
    //   pxpuMoveGroup            those of `indexGroup`, in that order, to where `paramEx` is now
    //   pxpuAllocate             `paramEx` slots
    // An invalid index raises EPXException and changes nothing. Exceptions: pxpuMove ignores it, and
    // pxpuDelete ignores an index past the end.
    void UpdateEx(TPXUpdateParamsOp operation, int index, int paramEx,
                  const std::vector<int>& indexGroup = {});
    TUpdate GetLastOperation(bool reset);

    // Reads the parameters of all images of a file, without their pixels
    // (io/params/multi_params_reading.cpp).
    bool Read(const QString& fileName, TIOFileType format);
    bool Read(const QString& fileName, bool useExtension);
    bool Read(TStream& stream, TIOFileType format);
    bool Read(const void* buffer, int64_t bufferSize, TIOFileType format);

private:
    void CheckIndex(int index, int count) const;
    void Insert(int index, std::unique_ptr<TIOParams> params);
    void MoveGroup(const std::vector<int>& group, int destination);

    std::vector<std::unique_ptr<TIOParams>> fParamsList;
    TUpdate fLastOperation;
};

}
