#include "Modules/ContentLoad/LoadedObjectRecords.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Graphics/StreamedDataRange.h"

#include <cstring>
#include <initializer_list>

/// The classes go by their names, since the modules of some may be missing.
static bool IsDerivedFromAny(const NativeTypeRecord& type, std::initializer_list<const char*> classNames)
{
    for (const char* name : classNames)
        if (const NativeTypeRecord* base = TypeRegistry::FindTypeByName(name); base && type.IsDerivedFrom(*base))
            return true;
    return false;
}

template <class Record>
static void Append(const Record& record, ChainedRingBuffer& ring)
{
    size_t size = sizeof(record);
    uint8_t* space = ring.GetWritePtr(size);
    if (size < sizeof(record))
        return;
    memcpy(space, &record, sizeof(record));
    ring.CommitWrite(sizeof(record));
}

bool IsLoadTrackedType(const NativeTypeRecord& type)
{
    return IsDerivedFromAny(type, {"Material", "Sprite", "AnimationClip", "Texture", "AudioClip", "Mesh"});
}

void RecordLoadedObject(const Object& object, LoadedObjectRecords& records)
{
    const StreamedDataRange data = GetStreamedDataRange(object);
    if (data.size != 0)
        Append(LoadedObjectRecords::Upload{data.offset, data.size, object.GetInstanceID()}, records.uploads);
    else if (IsDerivedFromAny(object.GetType(), {"AnimationClip", "Texture", "AudioClip", "Mesh"}))
        Append(LoadedObjectRecords::InstanceID(object.GetInstanceID()), records.instances);
}
