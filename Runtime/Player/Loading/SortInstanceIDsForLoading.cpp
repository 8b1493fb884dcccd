#include "Runtime/Player/Loading/SortInstanceIDsForLoading.h"

#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Serialize/PersistentManager.h"

#include <algorithm>
#include <tuple>

void SortInstanceIDsForLoading(dynamic_array<int32_t>& instanceIDs, bool scriptsOnly)
{
    struct Record
    {
        bool isOther; // than a script
        SerializedObjectIdentifier identifier;
        int32_t instanceID;
    };
    dynamic_array<Record> records(kMemTempAlloc);
    PersistentManager& persistentManager = *GetPersistentManager();
    for (const int32_t instanceID : instanceIDs)
    {
        const NativeTypeRecord* type = persistentManager.GetSerializedType(instanceID);
        const bool isScript = type && type->IsDerivedFrom(MonoScript::GetClassType());
        if (scriptsOnly && !isScript)
            continue;
        Record& record = records.emplace_back(Record{!isScript, {}, instanceID});
        persistentManager.InstanceIDToSerializedObjectIdentifier(instanceID, record.identifier);
    }
    std::sort(records.begin(), records.end(),
              [](const Record& a, const Record& b)
              { return std::tie(a.isOther, a.identifier) < std::tie(b.isOther, b.identifier); });
    instanceIDs.clear();
    for (const Record& record : records)
        instanceIDs.push_back(record.instanceID);
}
