#include "Modules/Analytics/RemoteSettings/RemoteConfigValue.h"

#include "Runtime/Serialize/JSONDocument.h"

#include <algorithm>

using Kind = RemoteConfigValueKind;

/// Trees are built and freed by recursion: what an answer nests deeper is left out.
static constexpr int kDeepest = 100;

/// Names and texts end at their first NUL.
static core::string_ref TextOf(const JSONValue& value)
{
    return core::string_ref(value.GetString());
}

const RemoteConfigValue* RemoteConfigValueMap::Find(core::string_ref key) const
{
    const Entry* found = std::lower_bound(begin(), end(), key,
                                          [](const Entry& entry, core::string_ref wanted)
                                          { return core::string_ref(entry.key).compare(wanted) < 0; });
    return found != end() && found->key == key ? &found->value : nullptr;
}

int64_t RemoteConfigValueMap::GetSafeNumber(core::string_ref key, int64_t defaultValue) const
{
    const RemoteConfigValue* value = Find(key);
    return value && value->IsNumber() ? value->GetNumber() : defaultValue;
}

double RemoteConfigValueMap::GetSafeFloat(core::string_ref key, double defaultValue) const
{
    const RemoteConfigValue* value = Find(key);
    return value && value->IsNumber() ? value->GetFloat() : defaultValue;
}

bool RemoteConfigValueMap::GetSafeBool(core::string_ref key, bool defaultValue) const
{
    const RemoteConfigValue* value = Find(key);
    return value && value->kind == Kind::kBool ? value->truth : defaultValue;
}

const core::string& RemoteConfigValueMap::GetSafeStringValue(core::string_ref key,
                                                             const core::string& defaultValue) const
{
    const RemoteConfigValue* value = Find(key);
    return value && value->kind == Kind::kString ? value->text : defaultValue;
}

const dynamic_array<RemoteConfigValue>* RemoteConfigValueMap::GetSafeArray(core::string_ref key) const
{
    const RemoteConfigValue* value = Find(key);
    return value && value->IsArray() ? &value->elements : nullptr;
}

const RemoteConfigValueMap* RemoteConfigValueMap::GetSafeMap(core::string_ref key) const
{
    const RemoteConfigValue* value = Find(key);
    return value && value->IsMap() ? &value->members : nullptr;
}

dynamic_array<core::string> RemoteConfigValueMap::GetKeys() const
{
    dynamic_array<core::string> keys;
    keys.reserve(size());
    for (const Entry& entry : *this)
        keys.push_back(entry.key);
    return keys;
}

dynamic_array<RemoteConfigValueKind> RemoteConfigValueMap::GetKinds() const
{
    dynamic_array<RemoteConfigValueKind> kinds;
    kinds.reserve(size());
    for (const Entry& entry : *this)
        kinds.push_back(entry.value.kind);
    return kinds;
}

RemoteConfigValue& RemoteConfigValueMap::FindOrAdd(core::string_ref key)
{
    if (const RemoteConfigValue* value = Find(key))
        return *const_cast<RemoteConfigValue*>(value);
    Entry* place = m_Entries.begin();
    while (place != m_Entries.end() && core::string_ref(place->key).compare(key) < 0)
        ++place;
    Entry& added = *m_Entries.insert(place, Entry());
    added.key = key;
    return added.value;
}

void RemoteConfigValueMap::FillFromJSON(const JSONValue& object, int depth)
{
    // Sorted first, members are only appended. Those of one name stay in the document's order.
    struct Member
    {
        core::string_ref name;
        const JSONValue* value;
    };
    dynamic_array<Member> sorted(kMemTempAlloc);
    sorted.reserve(object.MemberCount());
    for (const auto& member : object.GetObject())
        sorted.push_back({TextOf(member.name), &member.value});
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](const Member& a, const Member& b) { return a.name.compare(b.name) < 0; });

    m_Entries.reserve(m_Entries.size() + sorted.size());
    for (const Member& member : sorted)
    {
        const bool isLast = m_Entries.empty() || core::string_ref(m_Entries.back().key).compare(member.name) < 0;
        if (isLast)
            m_Entries.emplace_back().key = member.name;
        RemoteConfigValue& value = isLast ? m_Entries.back().value : FindOrAdd(member.name);
        value.SetFromJSON(*member.value, depth + 1);
    }
}

void RemoteConfigValue::SetFromJSON(const JSONValue& value, int depth)
{
    if (depth > kDeepest)
    {
        kind = Kind::kNone;
    }
    else if (value.IsInt64())
    {
        kind = value.IsInt() ? Kind::kInt : Kind::kInt64;
        integer = value.GetInt64();
    }
    else if (value.IsUint64())
    {
        kind = Kind::kUInt64;
        integer = int64_t(value.GetUint64());
    }
    else if (value.IsNumber())
    {
        kind = Kind::kDouble;
        real = value.GetDouble();
    }
    else if (value.IsBool())
    {
        kind = Kind::kBool;
        truth = value.GetBool();
    }
    else if (value.IsString())
    {
        kind = Kind::kString;
        text = TextOf(value);
    }
    else if (value.IsObject())
    {
        kind = Kind::kMap;
        members.FillFromJSON(value, depth);
    }
    else if (value.IsArray())
    {
        kind = Kind::kArray;
        elements.resize(value.Size());
        for (rapidjson::SizeType i = 0; i < value.Size(); ++i)
        {
            elements[i].SetFromJSON(value[i], depth + 1);
            if (elements[i].kind != elements[0].kind)
                kind = Kind::kMixedArray;
        }
    }
    else
    {
        kind = Kind::kNone;
    }
}

bool RemoteConfigValue::IsNumber() const
{
    return kind >= Kind::kInt && kind <= Kind::kBool;
}

int64_t RemoteConfigValue::GetNumber() const
{
    if (kind == Kind::kBool)
        return truth;
    if (kind != Kind::kDouble)
        return integer;

    constexpr double kTwoTo63 = 9223372036854775808.0;
    if (real >= kTwoTo63)
        return int64_t(real < 2 * kTwoTo63 ? uint64_t(real) : UINT64_MAX);
    if (real <= -kTwoTo63)
        return INT64_MIN;
    return real == real ? int64_t(real) : 0;
}

double RemoteConfigValue::GetFloat() const
{
    if (kind == Kind::kBool)
        return truth;
    if (kind == Kind::kDouble)
        return real;
    return kind == Kind::kUInt64 ? double(uint64_t(integer)) : double(integer);
}
