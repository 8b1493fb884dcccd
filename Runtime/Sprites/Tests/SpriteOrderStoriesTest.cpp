#include "Runtime/BaseClasses/ObjectAge.h"
#include "Runtime/Camera/SortDistance.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Sprites/Sorting/SortingGroup.h"
#include "Runtime/Sprites/Sorting/SortingGroupManager.h"
#include "Runtime/Sprites/Tests/SpriteScene.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/ToldStory.h"

#include <algorithm>
#include <tuple>

namespace
{
/// Sprites overlap, in groups or without, as a camera sorts them. They must lie as a painter would lay them who was
/// told their places.
struct SpriteOrderStoriesTest : testing::Test, SpriteScene
{
    static constexpr int kCount = 7;

    SpriteOrderStoriesTest()
    {
        for (const char* color : {"r", "g", "b", "w", "k"})
            sprites.push_back(&AddSprite(
                {.texture = &AddTexture(1, color), .rect = {0, 0, 1, 1}, .pivot = {0.5F, 0}, .pixelsToUnits = 1.3F}));
    }

    void Begin()
    {
        SortBy(kSortDefault, Vector3f::kZAxis);
        root = CreateActiveGameObjectWithComponents("root", {"Transform"});
        for (int i = 0; i < kCount; ++i)
        {
            SpriteRenderer& renderer = Show(*sprites[size_t(i) % sprites.size()], {});
            renderer.SetColor(ColorRGBAf(1, 1, 1 - 0.1F * float(i), 1)); // all differ
            puppets.push_back(&renderer.GetGameObject());
            puppets.back()->GetTransform()->SetParent(root->GetTransform());
            Place(i, i, i);
        }
    }
    void End()
    {
        DestroyObjectHighLevel(root);
        puppets.clear();
    }

    void SortBy(TransparencySortMode mode, const Vector3f& axis)
    {
        camera->SetTransparencySortMode(sortMode = mode);
        camera->SetTransparencySortAxis(sortAxis = axis);
    }

    /// Several are equally near, unless the camera sorts along a slanted axis.
    void Place(int index, int x, int z)
    {
        const auto own = float(index);
        puppets[size_t(index)]->GetTransform()->SetPosition(
            {0.3F * float(x) - 1 + 0.011F * own, 0.2F * float((3 * x + z) % 7) - 1.2F + 0.017F * own, 0.5F * float(z)});
    }

    void Change(ToldStory& story)
    {
        const int index = story.Pick(kCount), value = story.Pick(7);
        GameObject& puppet = *puppets[size_t(index)];
        auto& renderer = *puppet.GetComponent<SpriteRenderer>();
        auto* group = puppet.GetComponent<SortingGroup>();
        const auto tell = [&](const char* what) { story.Tell("%d %s: %d", index, what, value); };
        switch (story.Pick(12))
        {
        case 0:
            tell("is placed");
            return Place(index, value, story.Pick(7));
        case 1:
            tell("has an order");
            return renderer.SetSortingOrder(int16_t(value / 3));
        case 2:
            tell("sorts by its pivot or not");
            return renderer.SetSpriteSortPoint(SpriteSortPoint(value % 2));
        case 3:
        {
            tell("has a parent");
            const bool hasParent = value < index; // one before it
            return void(puppet.GetTransform()->SetParent((hasParent ? *puppets[size_t(value)] : *root).GetTransform()));
        }
        case 4:
        case 5:
            tell("is a group or not");
            if (group)
                return MayScriptsDestroy() ? DestroyObjectHighLevel(group) : void();
            AddComponentByName(puppet, "SortingGroup");
            return puppet.GetComponent<SortingGroup>()->SetSortingOrder(int16_t(value / 3));
        case 6:
            tell("has its group on or off");
            return group ? group->SetEnabled(!group->GetEnabled()) : void();
        case 7:
            tell("has its group sorted at the root or not");
            return group ? group->SetSortAtRoot(value % 2) : void();
        case 8:
            tell("is on or off");
            return puppet.SetActive(!puppet.IsSelfActive());
        case 9:
            tell("has another sprite");
            return renderer.SetSprite(sprites[size_t(value) % sprites.size()]);
        case 10:
            story.Tell("the camera sorts in way %d", value % 4);
            return SortBy(TransparencySortMode(value % 4), value > 3 ? Vector3f(0, 1, 0) : Vector3f(0.6F, 0, -0.8F));
        default:
            SeeFrame(
                story, [this] { Look(); }, [&] { Change(story); });
        }
    }

    Picture Look()
    {
        GetSortingGroupManager().Update();
        RenderFrame();
        return window.GetPicture();
    }

    /// The larger, the earlier it is painted.
    float GetDistance(const Vector3f& place) const
    {
        switch (sortMode)
        {
        case kSortPerspective:
            return Magnitude(place - camera->GetTransform().GetPosition());
        case kSortCustomAxis:
            return Dot(place, sortAxis);
        default:
            return place.z;
        }
    }

    struct Item
    {
        int order;
        float distance;
        GameObject* puppet;
        bool isGroup;
        uint32_t age;
    };
    static bool IsGroup(const GameObject& puppet)
    {
        const auto* group = puppet.GetComponent<SortingGroup>();
        return group && group->GetEnabled() && puppet.IsActive();
    }
    void CollectSprite(GameObject& puppet, std::vector<Item>& items) const
    {
        auto* renderer = puppet.GetComponent<SpriteRenderer>();
        if (!renderer)
            return;
        const bool byPivot = renderer->GetSpriteSortPoint() == kSpriteSortsByPivot;
        const Vector3f place = byPivot ? puppet.GetTransform()->GetPosition() : renderer->GetWorldAABB().m_Center;
        items.push_back(
            {renderer->GetSortingOrder(), GetDistance(place), &puppet, false, GetObjectAge(renderer->GetInstanceID())});
    }
    void CollectGroup(GameObject& puppet, std::vector<Item>& items) const
    {
        const auto& group = *puppet.GetComponent<SortingGroup>();
        items.push_back({group.GetSortingOrder(), GetDistance(puppet.GetTransform()->GetPosition()), &puppet, true,
                         GetObjectAge(group.GetInstanceID())});
    }
    template <class Function>
    static void ForEachActiveChild(const GameObject& puppet, Function function)
    {
        const Transform& transform = *puppet.GetTransform();
        for (const Transform& child : transform.GetChildren())
            if (child.GetGameObject().IsActive())
                function(child.GetGameObject());
    }
    /// What the camera sorts: groups count as one.
    void CollectRoots(GameObject& puppet, bool isInGroup, std::vector<Item>& items) const
    {
        if (IsGroup(puppet) && (!isInGroup || puppet.GetComponent<SortingGroup>()->GetSortAtRoot()))
            CollectGroup(puppet, items);
        else if (!isInGroup)
            CollectSprite(puppet, items);
        isInGroup |= IsGroup(puppet);
        ForEachActiveChild(puppet, [&](GameObject& child) { CollectRoots(child, isInGroup, items); });
    }
    void CollectContent(GameObject& puppet, std::vector<Item>& items) const
    {
        CollectSprite(puppet, items);
        ForEachActiveChild(puppet,
                           [&](GameObject& child)
                           {
                               if (!IsGroup(child))
                                   CollectContent(child, items);
                               else if (!child.GetComponent<SortingGroup>()->GetSortAtRoot())
                                   CollectGroup(child, items);
                           });
    }
    /// Within a group, orders alone count, and else the hierarchy, with groups behind the others. Outside, groups come
    /// first if they are equally near, and what is newer comes last.
    void Paint(std::vector<Item> items, bool isInGroup, std::vector<GameObject*>& painted) const
    {
        std::stable_sort(items.begin(), items.end(),
                         [&](const Item& a, const Item& b)
                         {
                             if (a.order != b.order)
                                 return a.order < b.order;
                             if (isInGroup)
                                 return a.isGroup < b.isGroup;
                             return std::tuple(b.distance, b.isGroup, a.age) < std::tuple(a.distance, a.isGroup, b.age);
                         });
        for (const Item& item : items)
        {
            std::vector<Item> content;
            if (item.isGroup)
                CollectContent(*item.puppet, content);
            else
                painted.push_back(item.puppet);
            Paint(content, true, painted);
        }
    }

    std::string FindDifference()
    {
        const Picture seen = Look();
        std::vector<Item> items;
        CollectRoots(*root, false, items);
        std::vector<GameObject*> painted;
        Paint(items, false, painted);
        for (GameObject* puppet : puppets)
            if (auto* group = puppet->GetComponent<SortingGroup>())
                DestroyObjectHighLevel(group);
        std::string order;
        for (size_t i = 0; i < painted.size(); ++i)
        {
            painted[i]->GetComponent<SpriteRenderer>()->SetSortingOrder(int16_t(i));
            order += " " + std::to_string(std::find(puppets.begin(), puppets.end(), painted[i]) - puppets.begin());
        }
        return seen.CountDifferences(Look()) <= 4 ? "" : "they don't lie in the order" + order;
    }

    TransparencySortMode sortMode = kSortDefault;
    Vector3f sortAxis = Vector3f::kZAxis;
    std::vector<Sprite*> sprites;
    GameObject* root = nullptr;
    std::vector<GameObject*> puppets;
};
} // namespace

TEST_F(SpriteOrderStoriesTest, LieAsAPainterLaysThem)
{
    TellStoriesOf(*this, {.count = 60, .length = 20});
}
