#pragma once

#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"

// These are the calls that materials and property blocks share: both hold values by the names of shader properties.
// `Values` says how to get at them:
//
//     struct MaterialValues
//     {
//         using Self = Required<Material>;
//         static const ShaderPropertySheet& Read(const Self& self);
//         static void SetArray(const Self& self, FastPropertyName name, ShaderPropertyType type, const void* data,
//                              uint32_t count);
//     };

template <class Values, ShaderPropertyType kType>
void BindHasProperty(const char* name)
{
    BindInternalCall(name, [](typename Values::Self self, FastPropertyName property)
                     { return bool(Values::Read(self).FindProperty(property, kType)); });
}

/// Scripts see the elements as T; the sheet has them as Stored, which is the same in memory.
template <class Values, class T, class Stored, ShaderPropertyType kType>
void BindPropertyArray(const char* set, const char* get, const char* count, const char* extract)
{
    constexpr auto find = [](const typename Values::Self& self, FastPropertyName name)
    {
        uint32_t size = 0;
        const void* const data = Values::Read(self).Find(name, kType, size);
        return std::span(static_cast<const T*>(data), size);
    };
    static_assert(sizeof(T) == sizeof(Stored));
    BindInternalCall(set,
                     [](typename Values::Self self, FastPropertyName name, std::span<const T> values, int32_t wanted)
                     {
                         const size_t used = std::min(values.size(), size_t(std::max(wanted, 0)));
                         Values::SetArray(self, name, kType, values.data(), uint32_t(used));
                     });
    BindInternalCall(get,
                     [](typename Values::Self self, FastPropertyName name)
                     {
                         const std::span<const T> values = decltype(find)()(self, name);
                         return StructArrayToScripting(values.data(), values.size(), GetScriptingClassOf<T>());
                     });
    BindInternalCall(count, [](typename Values::Self self, FastPropertyName name)
                     { return int32_t(decltype(find)()(self, name).size()); });
    BindInternalCall(extract,
                     [](typename Values::Self self, FastPropertyName name, std::span<T> out)
                     {
                         const std::span<const T> values = decltype(find)()(self, name);
                         std::copy_n(values.data(), std::min(values.size(), out.size()), out.data());
                     });
}
