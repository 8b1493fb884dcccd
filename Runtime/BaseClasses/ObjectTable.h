#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"

#include <algorithm>
#include <bit>
#include <memory>

class Object;

/// Objects by their instance IDs.
///
/// Instance IDs are given out one after another, in steps of 2: from -12 down to what is made at run time, from 2 up to
/// what is stored. So an ID is a place in an array. The arrays are cut into pages, which exist as long as an object
/// lies on them. IDs that are far from all others go into a map.
class ObjectTable
{
public:
    /// Returns null when there is none.
    Object* Find(int32_t instanceID) const
    {
        const Place place(instanceID);
        const dynamic_array<std::unique_ptr<Page>>& pages = m_Pages[place.row];
        if (place.page < pages.size())
            return pages[place.page] ? pages[place.page]->objects[place.index] : nullptr;
        return place.page < kMostPages ? nullptr : FindFar(instanceID);
    }

    void Set(int32_t instanceID, Object* object)
    {
        const Place place(instanceID);
        if (place.page >= kMostPages)
        {
            m_Far[instanceID] = object;
            return;
        }
        dynamic_array<std::unique_ptr<Page>>& pages = m_Pages[place.row];
        if (place.page >= pages.size()) // Find relies on there never being more than kMostPages
            pages.resize(std::clamp<size_t>(2 * pages.size(), place.page + 1, kMostPages));
        std::unique_ptr<Page>& page = pages[place.page];
        if (!page)
            page = std::make_unique<Page>();
        Object*& entry = page->objects[place.index];
        page->count += !entry;
        entry = object;
    }

    void Erase(int32_t instanceID)
    {
        const Place place(instanceID);
        if (place.page >= kMostPages)
        {
            m_Far.erase(instanceID);
            return;
        }
        if (!Find(instanceID))
            return;
        std::unique_ptr<Page>& page = m_Pages[place.row][place.page];
        page->objects[place.index] = nullptr;
        if (--page->count == 0)
            page = nullptr;
    }

private:
    static constexpr uint32_t kPageSize = 64;
    static constexpr uint32_t kMostPages = 1 << 18; ///< 16 million objects in a row

    struct Page
    {
        Object* objects[kPageSize] = {};
        uint32_t count = 0;
    };

    struct Place
    {
        explicit Place(int32_t instanceID)
        {
            const uint32_t distance = uint32_t(instanceID ^ (instanceID >> 31)) >> 1;
            row = std::rotl(uint32_t(instanceID), 1) & 3;
            page = distance / kPageSize;
            index = distance % kPageSize;
        }
        uint32_t row; ///< even or odd, and positive or negative
        uint32_t page;
        uint32_t index;
    };

    Object* FindFar(int32_t instanceID) const
    {
        const auto found = m_Far.find(instanceID);
        return found != m_Far.end() ? found->second : nullptr;
    }

    dynamic_array<std::unique_ptr<Page>> m_Pages[4];
    core::hash_map<int32_t, Object*> m_Far;
};
