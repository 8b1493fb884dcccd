#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Serialize/JSONRead.h"

#include <cstdint>

/// Scripts know the numbers.
enum class RemoteConfigValueKind : int32_t
{
    kNone, ///< null, and what is nested too deeply
    kInt,
    kInt64,  ///< what doesn't fit into 32 bits
    kUInt64, ///< what doesn't fit into a signed number either
    kDouble,
    kBool,
    kString,
    kArray,      ///< all elements are of one kind
    kMixedArray, ///< they are not
    kMap,
};

struct RemoteConfigValue;

/// The members of a JSON object, sorted by the bytes of their names.
///
/// Getters with a default return it for members that are missing, or whose kind doesn't fit the type.
class RemoteConfigValueMap
{
public:
    struct Entry;

    const Entry* begin() const;
    const Entry* end() const;
    size_t size() const { return m_Entries.size(); }
    void clear() { m_Entries.clear_dealloc(); }

    /// Returns null without such a member.
    const RemoteConfigValue* Find(core::string_ref key) const;

    int64_t GetSafeNumber(core::string_ref key, int64_t defaultValue) const;
    double GetSafeFloat(core::string_ref key, double defaultValue) const;
    /// Numbers are no truth values here.
    bool GetSafeBool(core::string_ref key, bool defaultValue) const;
    const core::string& GetSafeStringValue(core::string_ref key, const core::string& defaultValue) const;

    // Returns null for a member of another kind.
    const dynamic_array<RemoteConfigValue>* GetSafeArray(core::string_ref key) const;
    const RemoteConfigValueMap* GetSafeMap(core::string_ref key) const;

    dynamic_array<core::string> GetKeys() const;
    dynamic_array<RemoteConfigValueKind> GetKinds() const;

    /// Adds the members of an object that lies so many levels deep. Those that are there already are changed: objects
    /// grow, everything else is replaced.
    void FillFromJSON(const JSONValue& object, int depth = 0);

private:
    RemoteConfigValue& FindOrAdd(core::string_ref key);

    dynamic_array<Entry> m_Entries;
};

/// A value of the configuration, with all that lies below it.
struct RemoteConfigValue
{
    using bitwise_movable = RemoteConfigValue;

    void SetFromJSON(const JSONValue& value, int depth);

    bool IsArray() const { return kind == RemoteConfigValueKind::kArray || kind == RemoteConfigValueKind::kMixedArray; }
    bool IsMap() const { return kind == RemoteConfigValueKind::kMap; }
    bool IsNumber() const; ///< also true for truth values, which are 0 and 1

    // These are for numbers. What is too large becomes the largest there is.
    int64_t GetNumber() const; ///< those above the signed range keep their bits
    double GetFloat() const;

    RemoteConfigValueKind kind = RemoteConfigValueKind::kNone;
    union
    {
        int64_t integer = 0; ///< also holds the unsigned ones
        double real;
        bool truth;
    };
    core::string text;
    dynamic_array<RemoteConfigValue> elements;
    RemoteConfigValueMap members;
};

struct RemoteConfigValueMap::Entry
{
    using bitwise_movable = Entry;

    core::string key;
    RemoteConfigValue value;
};

inline const RemoteConfigValueMap::Entry* RemoteConfigValueMap::begin() const
{
    return m_Entries.begin();
}
inline const RemoteConfigValueMap::Entry* RemoteConfigValueMap::end() const
{
    return m_Entries.end();
}
