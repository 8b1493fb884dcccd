/*
 * Walks a tree of configuration values in step with the fields of a script's object. A stack holds
 * the open fields: BeginField and BeginElement push one, EndField pops it, and the getters read
 * the top. A field without a value stays as it was, and one of the wrong kind becomes zero or an
 * empty string.
 */
#include "Modules/Analytics/RemoteSettings/RemoteConfigRead.h"

#include "Runtime/Mono/Serialization/TransferManagedObjectBody.h"

template <>
void TransferReference(int32_t& instanceID, RemoteConfigRead& transfer)
{
    // Stays 0 if the configuration has no such member.
    instanceID = 0;
    transfer.Transfer(instanceID, "instanceID");
}

RemoteConfigRead::RemoteConfigRead(const RemoteConfigValueMap& map) : TransferBase(0)
{
    m_Open.push_back({&map, nullptr});
}

bool RemoteConfigRead::ReadObject(ScriptingObjectPtr object, ScriptingClassPtr scriptClass)
{
    return TransferManagedObject(*this, object, scriptClass);
}

void RemoteConfigRead::Open(const RemoteConfigValue& value)
{
    // A value that is no map keeps the enclosing one, so lookups of its members go there.
    m_Open.push_back({value.IsMap() ? &value.members : m_Open.back().map, &value});
}

bool RemoteConfigRead::BeginField(const char* name, const char*, uint32_t)
{
    m_DidRead = false;
    const RemoteConfigValue* value = m_Open.back().map->Find(name);
    if (value)
        Open(*value);
    // After false nothing was pushed, so EndField must not be called.
    return value != nullptr;
}

void RemoteConfigRead::EndField()
{
    m_Open.pop_back();
    // Set last, because fields nested in this one have changed it.
    m_DidRead = true;
}

int64_t RemoteConfigRead::GetArraySize() const
{
    const RemoteConfigValue* value = m_Open.back().value;
    return value && value->IsArray() ? int64_t(value->elements.size()) : -1;
}

void RemoteConfigRead::BeginElement(size_t index, const char*)
{
    Open(m_Open.back().value->elements[index]);
}

int64_t RemoteConfigRead::GetNumber() const
{
    const RemoteConfigValue& value = *m_Open.back().value;
    return value.IsNumber() ? value.GetNumber() : 0;
}

double RemoteConfigRead::GetFloat() const
{
    const RemoteConfigValue& value = *m_Open.back().value;
    return value.IsNumber() ? value.GetFloat() : 0;
}

void RemoteConfigRead::TransferStringData(core::string& data)
{
    const RemoteConfigValue& value = *m_Open.back().value;
    data = value.kind == RemoteConfigValueKind::kString ? core::string_ref(value.text) : core::string_ref();
}
