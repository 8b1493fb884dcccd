#include "Runtime/Director/ExposedReferenceTable.h"

size_t ExposedReferenceTable::Find(PropertyName name) const
{
    const Reference* place =
        std::lower_bound(m_References.begin(), m_References.end(), name.id,
                         [](const Reference& reference, int32_t id) { return reference.name < id; });
    return place - m_References.begin();
}

Object* ExposedReferenceTable::Get(PropertyName name, bool& isKnown) const
{
    const size_t place = Find(name);
    isKnown = Has(name, place);
    return isKnown ? static_cast<Object*>(m_References[place].object) : nullptr;
}

void ExposedReferenceTable::Set(PropertyName name, const Object* object)
{
    const size_t place = Find(name);
    if (!Has(name, place))
        m_References.insert(m_References.begin() + place, {name.id, {}});
    m_References[place].object = object;
}

void ExposedReferenceTable::Clear(PropertyName name)
{
    const size_t place = Find(name);
    if (Has(name, place))
        m_References.erase(m_References.begin() + place);
}
