#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/PropertyName.h"
#include "Runtime/Serialize/SerializeTraits.h"

#include <algorithm>

/// Objects of a scene by a name, for assets that cannot refer to them otherwise.
///
///     table.Set(name, &lamp);
///     bool isKnown;
///     Object* object = table.Get(name, isKnown);
///
/// A name may stand for nothing: it is known all the same.
class ExposedReferenceTable
{
public:
    static const char* GetTypeString() { return "ExposedReferenceTable"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    Object* Get(PropertyName name, bool& isKnown) const;
    void Set(PropertyName name, const Object* object);
    void Clear(PropertyName name);

private:
    struct Reference
    {
        int32_t name;
        PPtr<Object> object;
    };
    /// The references as files have them, with the number as text.
    struct StoredReferences
    {
        static const char* GetTypeString() { return "map"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer)
        {
            transfer.TransferArray(pairs);
        }

        dynamic_array<std::pair<core::string, PPtr<Object>>> pairs;
    };

    size_t Find(PropertyName name) const; ///< its index, or where it would be inserted
    bool Has(PropertyName name, size_t place) const
    {
        return place < m_References.size() && m_References[place].name == name.id;
    }

    dynamic_array<Reference> m_References; // sorted by name
};

template <class TransferFunction>
void ExposedReferenceTable::Transfer(TransferFunction& transfer)
{
    StoredReferences stored;
    if constexpr (!TransferFunction::kIsReading)
        for (const Reference& reference : m_References)
            stored.pairs.emplace_back(core::IntToString(reference.name), reference.object);
    transfer.Transfer(stored, "m_References");
    if constexpr (TransferFunction::kIsReading || TransferFunction::kIsRemapping)
    {
        m_References.clear();
        for (const auto& [name, object] : stored.pairs)
            m_References.push_back({core::StringToInt(name), object});
        std::stable_sort(m_References.begin(), m_References.end(),
                         [](const Reference& a, const Reference& b) { return a.name < b.name; });
    }
}
