#pragma once

#include "Runtime/Core/IntrusiveList.h"

#include <cstdint>
#include <map>

class GameObject;

/// The active game objects by their tags, in the order in which they became active. Searches walk these lists. Main
/// thread only.
class GameObjectManager
{
public:
    using List = IntrusiveList<GameObject>;

    void Add(GameObject& gameObject);

    const List& GetWithTag(uint32_t tag) { return m_ListsByTag[tag]; } ///< 0: those without a tag

private:
    std::map<uint32_t, List> m_ListsByTag;
};

GameObjectManager& GetGameObjectManager();
