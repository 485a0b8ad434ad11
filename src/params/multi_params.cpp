/*
 * Keeps a list of owned parameter objects in step with a list of images. A slot may hold null, and
 * GetParams fills it when it is first asked for. UpdateEx repeats an edit of the images on the
 * slots and records it for GetLastOperation, while the bulk methods Assign and
 * DuplicateCompressionInfo go through GetParams and so fill the slots they touch.
 */
#include "params/multi_params.h"

#include <algorithm>
#include <climits>

namespace pixolan {

TIOParams* TIOMultiParams::GetParams(int index) {
    if (index < 0 || index >= Count())
        return nullptr;
    // Only the direct predecessor is consulted. If slot 4 is still empty, asking for slot 5 gives
    // it default parameters and leaves slot 4 empty.
    std::unique_ptr<TIOParams>& slot = fParamsList[size_t(index)];
    if (!slot) {
        slot = std::make_unique<TIOParams>();
        if (index > 0 && fParamsList[size_t(index) - 1])
            slot->AssignCompressionInfo(*fParamsList[size_t(index) - 1], true);
    }
    return slot.get();
}

// `source` can't be const, because GetParams fills its empty slots during the copy.
void TIOMultiParams::Assign(TIOMultiParams& source) {
    fParamsList.resize(source.fParamsList.size());
    for (int index = 0; index < Count(); ++index)
        GetParams(index)->AssignWithPicture(*source.GetParams(index));
}

void TIOMultiParams::Allocate(int count) {
    fParamsList.resize(size_t(std::max(count, Count())));
}

void TIOMultiParams::DuplicateCompressionInfo(bool includePDFInfo) {
    // This is nullptr for an empty list, but the loop then doesn't run.
    const TIOParams* first = GetParams(0);
    for (int index = 1; index < Count(); ++index)
        GetParams(index)->AssignCompressionInfo(*first, includePDFInfo);
}

void TIOMultiParams::CheckIndex(int index, int count) const {
    if (index < 0 || index >= count)
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, index));
}

// Appends if `index` is past the end.
void TIOMultiParams::Insert(int index, std::unique_ptr<TIOParams> params) {
    // Only the upper end is clamped, so callers must rule out a negative index first.
    fParamsList.insert(fParamsList.begin() + std::min(index, Count()), std::move(params));
}

// The moved slots leave empty ones behind, so that `destination` stays valid until all have moved.
void TIOMultiParams::MoveGroup(const std::vector<int>& group, int destination) {
    // Only a negative destination fails here. One past the end appends.
    CheckIndex(destination, INT_MAX);
    for (int index : group)
        CheckIndex(index, Count());
    // The last step erases every null slot, so slots that are merely unfilled must get their
    // parameters first or they would be lost.
    for (int index = 0; index < Count(); ++index)
        GetParams(index);
    std::vector<std::unique_ptr<TIOParams>> moved;
    for (int index : group)
        moved.push_back(std::move(fParamsList[size_t(index)]));
    // With A B C D, group {2, 0} and destination 3, the list becomes _ B _ C A D and then B C A D.
    // An index that occurs twice moves a null the second time, which is erased too.
    fParamsList.insert(fParamsList.begin() + std::min(destination, Count()),
                       std::move_iterator(moved.begin()), std::move_iterator(moved.end()));
    std::erase(fParamsList, nullptr);
}

void TIOMultiParams::UpdateEx(TPXUpdateParamsOp operation, int index, int paramEx,
                              const std::vector<int>& indexGroup) {
    switch (operation) {
    case pxpuNone:
        break;
    case pxpuInsert:
        // An index past the end becomes Count(), which passes, so only a negative one raises.
        CheckIndex(std::min(index, Count()), Count() + 1);
        Insert(index, nullptr);
        break;
    case pxpuDelete:
        // A negative index gets past this test and raises in CheckIndex.
        if (index < Count()) {
            CheckIndex(index, Count());
            fParamsList.erase(fParamsList.begin() + index);
        }
        break;
    case pxpuMove:
        if (index >= 0 && index < Count() && paramEx >= 0) {
            // `paramEx` counts in the list without the moved slot: A B C with 0 moved to 2 gives B
            // C A.
            std::unique_ptr<TIOParams> params = std::move(fParamsList[size_t(index)]);
            fParamsList.erase(fParamsList.begin() + index);
            Insert(paramEx, std::move(params));
        }
        break;
    case pxpuSwap:
        CheckIndex(index, Count());
        CheckIndex(paramEx, Count());
        fParamsList[size_t(index)].swap(fParamsList[size_t(paramEx)]);
        break;
    case pxpuMoveGroup:
        MoveGroup(indexGroup, paramEx);
        break;
    case pxpuClear:
        Clear();
        break;
    case pxpuAllocate:
        Allocate(paramEx);
        break;
    }
    // An operation that raised doesn't get here, so the earlier record stays. An ignored move or
    // deletion is recorded.
    fLastOperation = {operation, index, paramEx, indexGroup};
}

TIOMultiParams::TUpdate TIOMultiParams::GetLastOperation(bool reset) {
    const TUpdate last = fLastOperation;
    // The other members keep their values after a reset.
    if (reset)
        fLastOperation.Operation = pxpuNone;
    return last;
}

}
