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

    /// The first game object that answers to the predicate. Those with a tag come before the others. Null when none
    /// does.
    template <class Predicate>
    GameObject* FindActive(Predicate predicate) const
    {
        for (const bool tagged : {true, false})
            for (const auto& [tag, list] : m_ListsByTag)
                if ((tag != 0) == tagged)
                    for (GameObject& gameObject : list)
                        if (predicate(gameObject))
                            return &gameObject;
        return nullptr;
    }

private:
    std::map<uint32_t, List> m_ListsByTag;
};

GameObjectManager& GetGameObjectManager();
