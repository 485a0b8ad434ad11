/*
 * Replaces some methods of the JPEG library's memory manager, so that arrays of coefficient blocks
 * lie in memory as a whole. A request only adds a record to a list; the blocks are allocated when
 * the library realizes its arrays, and from then on access is a look into a table of rows. The
 * list hangs on client_data, which nothing else may use.
 */
#include "codecs/jpeg/jpeg_block_memory.h"

#include <cstdint>
#include <cstdio>

#include <jpeglib.h>

#include <jerror.h>

#include "foundation/storage/memory_blocks.h"
#include "platform/memory.h"

namespace pixolan {

namespace {

// Both records are stored in the library's own pools, which don't call destructors.

struct TBlockArray {
    JDIMENSION Columns, RowCount;
    JBLOCK* Blocks; // null until the library has requested all that it needs
    JBLOCKARRAY Rows;
    TBlockArray* Next;

    int64_t Count() const { return int64_t(Columns) * RowCount; }
};

struct TBlockMemory {
    jpeg_memory_mgr Library; // its own methods
    TBlockArray* Arrays;
};

TBlockMemory& MemoryOf(j_common_ptr info) {
    return *static_cast<TBlockMemory*>(info->client_data);
}

jvirt_barray_ptr RequestArray(j_common_ptr info, int pool, boolean, JDIMENSION columns, JDIMENSION rows,
                              JDIMENSION) {
    auto* array = static_cast<TBlockArray*>(info->mem->alloc_small(info, pool, sizeof(TBlockArray)));
    *array = {columns, rows, nullptr, nullptr, MemoryOf(info).Arrays};
    MemoryOf(info).Arrays = array;
    return reinterpret_cast<jvirt_barray_ptr>(array);
}

void RealizeArrays(j_common_ptr info) {
    TBlockMemory& memory = MemoryOf(info);
    // The library's own routine still provides the arrays of samples, whose methods aren't
    // replaced.
    memory.Library.realize_virt_arrays(info);
    // Arrays of an earlier call are left out. 187,500 new blocks of 128 bytes make 24 million
    // bytes, and the check asks for 32 million.
    int64_t bytes = 0;
    for (const TBlockArray* array = memory.Arrays; array; array = array->Next)
        if (!array->Blocks)
            bytes += array->Count() * int64_t(sizeof(JBLOCK));
    // The picture itself needs memory, too.
    if (!IsMemoryAvailable(bytes / 3 * 4))
        ERREXIT1(info, JERR_OUT_OF_MEMORY, 0);
    for (TBlockArray* array = memory.Arrays; array; array = array->Next) {
        if (array->Blocks)
            continue;
        array->Rows = static_cast<JBLOCKARRAY>(
            info->mem->alloc_large(info, JPOOL_IMAGE, array->RowCount * sizeof(JBLOCKROW)));
        array->Blocks = AllocMemBlockOf<JBLOCK>(array->Count(), true);
        if (!array->Blocks)
            ERREXIT1(info, JERR_OUT_OF_MEMORY, 0);
        for (JDIMENSION row = 0; row < array->RowCount; ++row)
            array->Rows[row] = array->Blocks + size_t(row) * array->Columns;
    }
}

// The array may belong to another object: a compressor writes what a decompressor has read.
JBLOCKARRAY AccessArray(j_common_ptr info, jvirt_barray_ptr requested, JDIMENSION row, JDIMENSION count,
                        boolean) {
    const auto* array = reinterpret_cast<const TBlockArray*>(requested);
    // The count is tested before the subtraction, which would otherwise wrap around below zero. Of
    // 10 rows, 4 can be had from row 6 at the latest.
    if (!array->Blocks || count > array->RowCount || row > array->RowCount - count)
        ERREXIT(info, JERR_BAD_VIRTUAL_ACCESS);
    return array->Rows + row;
}

void FreeArrays(j_common_ptr info) {
    // The reference moves the head of the list itself, so the list is empty afterwards and a
    // second call frees nothing.
    for (TBlockArray*& array = MemoryOf(info).Arrays; array; array = array->Next)
        FreeMemBlock(array->Blocks);
}

void FreePool(j_common_ptr info, int pool) {
    // The blocks go first, as the records that point to them lie in the pool.
    if (pool == JPOOL_IMAGE)
        FreeArrays(info);
    MemoryOf(info).Library.free_pool(info, pool);
}

void Destroy(j_common_ptr info) {
    FreeArrays(info);
    MemoryOf(info).Library.self_destruct(info);
}

}

void UseLargePagesForBlocks(jpeg_common_struct& info) {
    jpeg_memory_mgr& methods = *info.mem;
    auto* memory =
        static_cast<TBlockMemory*>(methods.alloc_small(&info, JPOOL_PERMANENT, sizeof(TBlockMemory)));
    *memory = {methods, nullptr};
    info.client_data = memory;
    // The copy of the methods must be complete by now, or the functions here would call
    // themselves.
    methods.request_virt_barray = RequestArray;
    methods.realize_virt_arrays = RealizeArrays;
    methods.access_virt_barray = AccessArray;
    methods.free_pool = FreePool;
    methods.self_destruct = Destroy;
}

}
