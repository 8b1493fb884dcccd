/*
 * Collects a script's items in the parameters of a "custom" event, and keeps count of them for the
 * limits. Each typed method of the header ends in Add, which refuses a name it has seen, writes
 * the value at once and adds to the size.
 */
#include "Modules/Analytics/Events/CustomEventData.h"

CustomEventData::CustomEventData(core::string_ref eventName) : ParamsEventRecord("custom", 0), m_EventName(eventName)
{
    m_ParameterKey = "custom_params";
}

template <class T>
bool CustomEventData::Add(const core::string& key, const T& value, size_t size)
{
    // The name is checked before anything is written, so a refused item changes neither the JSON
    // nor the size.
    if (!m_Keys.insert(key).second)
        return false;
    GetParameters().Transfer(value, key.c_str());
    // An int32_t named "level" adds 5 + 4 = 9 bytes, whatever the length of its digits in the
    // JSON.
    m_ItemsSize += key.size() + size;
    return true;
}
// The body of Add is visible only here, so each type that the header's methods pass needs its
// line, or linking fails.
template bool CustomEventData::Add(const core::string&, const core::string&, size_t);
template bool CustomEventData::Add(const core::string&, const int32_t&, size_t);
template bool CustomEventData::Add(const core::string&, const uint32_t&, size_t);
template bool CustomEventData::Add(const core::string&, const int64_t&, size_t);
template bool CustomEventData::Add(const core::string&, const uint64_t&, size_t);
template bool CustomEventData::Add(const core::string&, const bool&, size_t);
template bool CustomEventData::Add(const core::string&, const double&, size_t);

void CustomEventData::WriteFields(JSONWrite& writer) const
{
    ParamsEventRecord::WriteFields(writer);
    writer.Transfer(m_EventName, "name");
}
