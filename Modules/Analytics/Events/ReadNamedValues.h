#pragma once

#include "Runtime/Serialize/JSONText.h"

/// Replaces a map by what a member holds. An object has a member for each name, of which the last one counts. So has a
/// list of pairs; there the first counts. Null is empty. Anything else, and a member that isn't there, leaves the map
/// as it is.
template <class Map>
void ReadNamedValues(JSONRead& transfer, Map& map, const char* memberName)
{
    using Value = typename Map::mapped_type;
    if (!transfer.BeginField(memberName, "map"))
        return;
    if (transfer.IsObject())
    {
        map.clear();
        JSONMemberVisitor visitor(
            [&](core::string_ref name)
            {
                Value value{};
                SerializeTraits<Value>::Transfer(value, transfer);
                map.insert_or_assign(core::string(name), std::move(value));
            });
        transfer.TransferBasicData(visitor);
    }
    else if (transfer.IsNull() || transfer.GetArraySize() >= 0)
    {
        dynamic_array<std::pair<core::string, Value>> pairs(kMemTempAlloc);
        transfer.TransferArray(pairs);
        map.clear();
        for (std::pair<core::string, Value>& pair : pairs)
            map.insert(std::move(pair));
    }
    transfer.EndField();
}
