#include "Modules/TextRendering/Fonts/CharacterSet.h"

#include <algorithm>

bool CharacterSet::IsBefore(const CharacterKey& a, const CharacterKey& b)
{
    if (a.index != b.index)
        return a.index < b.index;
    if (a.size != b.size)
        return a.size < b.size;
    if (a.style != b.style)
        return a.style > b.style;
    return a.scale < b.scale;
}

size_t CharacterSet::FindPlace(const CharacterKey& key) const
{
    const CharacterInfo* place = std::lower_bound(m_Characters.begin(), m_Characters.end(), key,
                                                  [](const CharacterInfo& character, const CharacterKey& wanted)
                                                  { return IsBefore(character.GetKey(), wanted); });
    return place - m_Characters.begin();
}

void CharacterSet::Insert(const CharacterInfo& character)
{
    const size_t place = FindPlace(character.GetKey());
    if (place == m_Characters.size() || m_Characters[place].GetKey() != character.GetKey())
        m_Characters.insert(m_Characters.begin() + place, character);
}
