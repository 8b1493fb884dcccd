/*
 * Notes a loaded object for the receiving thread: in the upload ring if it has streamed data, else
 * in the instance ring if its type counts as large, else nowhere.
 */
#include "Modules/ContentLoad/LoadedObjectRecords.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Graphics/StreamedDataRange.h"
#include "Runtime/Player/Loading/AssetTypes.h"

#include <cstring>

template <class Record>
static void Append(const Record& record, ChainedRingBuffer& ring)
{
    // GetWritePtr may lower the size to what it has room for. Nothing is committed then, so the
    // reader does not meet half a record.
    size_t size = sizeof(record);
    uint8_t* space = ring.GetWritePtr(size);
    if (size < sizeof(record))
        return;
    memcpy(space, &record, sizeof(record));
    ring.CommitWrite(sizeof(record));
}

void RecordLoadedObject(const Object& object, LoadedObjectRecords& records)
{
    const StreamedDataRange data = GetStreamedDataRange(object);
    if (data.size != 0)
        Append(LoadedObjectRecords::Upload{data.offset, data.size, object.GetInstanceID()}, records.uploads);
    else if (IsLargeAssetType(object.GetType()))
        Append(LoadedObjectRecords::InstanceID(object.GetInstanceID()), records.instances);
}
