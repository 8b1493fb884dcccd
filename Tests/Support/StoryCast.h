#pragma once

#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/Object.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Tests/Support/ToldStory.h"

#include <array>
#include <string_view>
#include <vector>

/// One of the things that stories change. It takes the values from 0, that of a new owner, up to `count`.
template <class Owner>
struct StoryProperty
{
    const char* name;
    int count;
    void (*set)(Owner& owner, int value);
    bool resetsNext = false; ///< the property behind it is as in a new owner afterwards
};

/// A change without a memory: another value, from 0 to 3, for one of many components.
template <class Owner>
struct StorySetting
{
    const char* name;
    void (*set)(Owner& owner, int value);
};

template <class Owner, size_t kCount>
void ChangeOneOf(const StorySetting<Owner> (&settings)[kCount], Owner& owner, ToldStory& story)
{
    const StorySetting<Owner>& setting = story.Pick(settings);
    const int value = story.Pick(4);
    story.Tell("%s of %s becomes %d", setting.name, owner.GetGameObject().GetName(), value);
    setting.set(owner, value);
}

/// Any object of the class, or null when there is none.
template <class T>
T* FindAny(ToldStory& story)
{
    const dynamic_array<T*> found = FindAllObjects<T>();
    const int choice = story.Pick(1000); // the same, whatever was left out before
    return found.empty() ? nullptr : found[size_t(choice) % found.size()];
}

/// The place of a property, for those who ask for its value. Nothing compiles when there is none of the name.
template <class Property, size_t kCount>
consteval size_t FindProperty(const Property (&properties)[kCount], std::string_view name)
{
    size_t place = 0;
    while (properties[place].name != name)
        ++place;
    return place;
}

/// The components that change in a story, with the present values of their properties. They can be made again with
/// these values:
///
///     StoryCast<Light, std::size(kLightProperties)> lights{"light", kLightProperties, 3};
///     ...
///     lights.Change(story);
///     lights.MakeAll([]() -> Light& { return AddLight(); });
template <class Owner, size_t kCount>
struct StoryCast
{
    struct Member
    {
        PPtr<Owner> owner;
        std::array<int, kCount> values = {};
    };

    StoryCast(const char* inName, const StoryProperty<Owner> (&inProperties)[kCount], size_t size)
        : name(inName), properties(inProperties), members(size)
    {
    }

    void Change(ToldStory& story)
    {
        const size_t index = size_t(story.Pick(int(members.size()))), place = size_t(story.Pick(int(kCount)));
        const StoryProperty<Owner>& property = properties[place];
        const int value = story.Pick(property.count);
        story.Tell("%s of %s %zu becomes %d", property.name, name, index, value);
        Member& member = members[index];
        member.values[place] = value;
        if (property.resetsNext)
            member.values[place + 1] = 0;
        property.set(*member.owner, value);
    }
    /// Makes new owners with the old values.
    template <class Make>
    void MakeAll(const Make& make)
    {
        for (Member& member : members)
            member.owner = &make();
        SetAll();
    }
    /// The owners go with their game objects. Some may be gone already.
    void DestroyAll() const
    {
        for (const Member& member : members)
            if (Owner* const owner = member.owner)
                DestroyObjectHighLevel(&owner->GetGameObject());
    }
    void SetAll()
    {
        for (Member& member : members)
            for (size_t i = 0; i < kCount; ++i)
                properties[i].set(*member.owner, member.values[i]);
    }
    void ForgetValues()
    {
        for (Member& member : members)
            member.values = {};
    }

    const char* name;
    const StoryProperty<Owner> (&properties)[kCount];
    std::vector<Member> members;
};
