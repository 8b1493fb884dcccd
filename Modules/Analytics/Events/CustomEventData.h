#pragma once

#include "Modules/Analytics/Events/EventRecord.h"
#include "Runtime/Core/HashSet.h"

/// An event that a script puts together, item by item:
///
///     CustomEventData event("levelDone");
///     event.AddInt32("level", 3);
///
/// The first item of a name stays: adding another one answers false.
class CustomEventData final : public ParamsEventRecord
{
public:
    explicit CustomEventData(core::string_ref eventName);

    bool AddString(const core::string& key, const core::string& value) { return Add(key, value, value.size()); }
    bool AddInt32(const core::string& key, int32_t value) { return Add(key, value, sizeof(value)); }
    bool AddUInt32(const core::string& key, uint32_t value) { return Add(key, value, sizeof(value)); }
    bool AddInt64(const core::string& key, int64_t value) { return Add(key, value, sizeof(value)); }
    bool AddUInt64(const core::string& key, uint64_t value) { return Add(key, value, sizeof(value)); }
    bool AddBool(const core::string& key, bool value) { return Add(key, value, sizeof(value)); }
    bool AddDouble(const core::string& key, double value) { return Add(key, value, sizeof(value)); }

    // These are for the limits of custom events.
    const core::string& GetEventName() const { return m_EventName; }
    uint32_t GetItemCount() const { return uint32_t(m_Keys.size()); }
    uint64_t GetItemsSize() const { return m_ItemsSize; } ///< how many bytes all names and values have

    void WriteFields(JSONWrite& writer) const override;

private:
    template <class T>
    bool Add(const core::string& key, const T& value, size_t size);

    core::string m_EventName;
    core::hash_set<core::string> m_Keys;
    uint64_t m_ItemsSize = 0;
};
