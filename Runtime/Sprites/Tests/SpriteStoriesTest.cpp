#include "GameData/Sprite.h"
#include "GameData/Texture.h"
#include "Modules/SpriteMask/SpriteMask.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Sprites/Sorting/SortingGroup.h"
#include "Runtime/Sprites/Sorting/SortingGroupManager.h"
#include "Runtime/Sprites/Tests/PackedSprite.h"
#include "Tests/Support/PipelinePictures.h"
#include "Tests/Support/QuarterViews.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/ToldStory.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace
{
constexpr Vector2f kSizes[] = {{0.8F, 0.8F}, {1.5F, 0.6F}, {0.3F, 1.2F}, {-1, 0.5F}, {0, 1}};
constexpr Vector3f kScales[] = {{1, 1, 1}, {2, 1, 1}, {-1, 1, 1}, {0.5F, 1.5F, 1}, {0, 0, 0}};
constexpr float kAngles[] = {0, 0.5F, 1.5707964F, 3.1415927F};
/// What a skeleton makes of any of the sprites.
const std::array<Vector3f, 400> kBentVertices = []
{
    std::array<Vector3f, 400> vertices;
    for (size_t i = 0; i < vertices.size(); ++i)
        vertices[i] = Vector3f(std::cos(float(i) * 1.7F) * 0.6F, std::sin(float(i) * 1.7F) * 0.4F, 0);
    return vertices;
}();
constexpr int kMostObjects = 10; // each has sorting orders of its own: those of equals would hang on their addresses

/// Sprites, masks and groups change while a camera looks. In the end they look as if they had always been so: switched
/// off and on, in their clones, and drawn one by one.
struct SpriteStoriesTest : testing::Test, SpriteScene
{
    SpriteStoriesTest()
    {
        AddSmallCamera();
        GameData::SerializedFile file;
        const std::string white(32, '\xFF'), black(16, '\0'), clear(16, '\x7F');
        const GameData::ObjectRef stripes = file.Add(
            GameData::Texture2D({.name = "stripes", .width = 4, .height = 4, .pixels = white + black + clear}));
        file.Add(GameData::Sprite({.name = "flag", .texture = stripes, .rect = {0, 0, 4, 4}, .pixelsToUnits = 4}));
        folder.Write("flag", file.Bytes());
    }

    /// One with more vertices than batches take.
    static Sprite& AddDenseSprite(Texture2D& texture)
    {
        constexpr uint16_t kCells = 17, kRow = kCells + 1;
        Sprite& sprite = AddSprite({.texture = &texture, .rect = {0, 0, 8, 8}, .pixelsToUnits = 8});
        std::vector<Vector2f> vertices;
        std::vector<uint16_t> indices;
        for (uint16_t i = 0; i < kRow * kRow; ++i)
        {
            const int x = i % kRow, y = i / kRow;
            vertices.emplace_back(8 * float(x) / kCells, 8 * float(y) / kCells);
            if (x < kCells && y < kCells)
                for (const int corner : {0, +kRow, kRow + 1, 0, kRow + 1, 1})
                    indices.push_back(uint16_t(i + corner));
        }
        EXPECT_TRUE(sprite.OverrideGeometry(vertices.data(), vertices.size(), indices.data(), indices.size()));
        return sprite;
    }

    void Begin()
    {
        Texture2D& frame = AddTexture(8, "rrggggrr"
                                         "rrggggrr"
                                         "bbwkwkbb"
                                         "bbkwkwbb"
                                         "bbwkwkbb"
                                         "bbkwkwbb"
                                         "rrggggrr"
                                         "rrggggrr");
        Texture2D& moon = AddTexture(4, " ww "
                                        "wkww"
                                        "wwww"
                                        " wr ");
        const Rectf all(0, 0, 8, 8);
        assets = {&frame, &moon};
        sprites = {&AddSprite({.texture = &frame, .rect = all, .pixelsToUnits = 10, .border = {2, 2, 2, 2}}),
                   &AddSprite({.texture = &frame, .rect = {2, 2, 4, 4}, .pivot = {0, 1}, .pixelsToUnits = 5}),
                   &AddSprite({.texture = &moon, .rect = {0, 0, 4, 4}, .pixelsToUnits = 4, .border = {1, 0, 1, 0}}),
                   &AddSprite({.texture = GetStoredTexture(folder), .rect = {0, 0, 2, 2}, .pixelsToUnits = 2}),
                   nullptr};
        sprites.insert(sprites.end() - 1, &PackedSprite::Make());
        sprites.insert(sprites.end() - 1, &AddDenseSprite(frame));
        for (size_t i = 0; i + 1 < sprites.size(); ++i)
            assets.emplace_back(sprites[i]);
        sprites.insert(sprites.end() - 1, GetStoredAsset<Sprite>("flag", 2));
        for (int i = 0; i < 6; ++i)
            Add({"Transform", i % 3 < 2 ? "SpriteRenderer" : "SpriteMask"});
    }

    void End()
    {
        for (GameObject* root : GetRoots())
            DestroyObjectHighLevel(root);
        packed.DropAtlas();
        for (const PPtr<Object>& asset : assets)
            if (Object* left = asset)
                DestroyObjectHighLevel(left);
        objects.clear();
    }

    void Add(ComponentNames components)
    {
        GameObject& object = *CreateActiveGameObjectWithComponents("puppet", components);
        const size_t place = objects.size();
        object.GetTransform()->SetPosition(Vector3f(float(place % 4) * 0.8F - 1, 0.3F - float(place / 4) * 0.8F, 0));
        if (auto* renderer = object.GetComponent<SpriteRenderer>())
            renderer->SetSprite(sprites[objects.size() % 2 == 0 ? 0 : 3]);
        if (auto* mask = object.GetComponent<SpriteMask>())
            mask->SetSprite(sprites[objects.size() % 2 == 0 ? 3 : 2]);
        Keep(object);
    }
    void Keep(GameObject& object)
    {
        objects.push_back(&object);
        SetOrders(object, 0);
    }
    void SetOrders(GameObject& object, int height) const
    {
        const auto index = int(std::find(objects.begin(), objects.end(), PPtr<GameObject>(&object)) - objects.begin());
        const auto order = int16_t(2 * (height * kMostObjects + index));
        if (auto* renderer = object.GetComponent<SpriteRenderer>())
            renderer->SetSortingOrder(order);
        if (auto* group = object.GetComponent<SortingGroup>())
            group->SetSortingOrder(order + 1);
    }

    void Change(ToldStory& story);
    void ChangeAsset(ToldStory& story);
    void ChangeRenderer(ToldStory& story, SpriteRenderer& renderer);
    void ChangeMask(ToldStory& story, SpriteMask& mask);
    void ChangeObject(ToldStory& story, GameObject& object);

    Picture Look()
    {
        GetSortingGroupManager().Update();
        RenderFrame();
        return window.GetPicture();
    }
    std::vector<GameObject*> GetRoots() const
    {
        std::vector<GameObject*> roots;
        for (const PPtr<GameObject>& object : objects)
            if (GameObject* found = object; found && !found->GetTransform()->GetParent())
                roots.push_back(found);
        return roots;
    }
    std::string FindDifference()
    {
        constexpr size_t kAtEdges = 4;
        LookAway(false);
        Picture seen = Look();
        const auto isSame = [&](const Picture& other) { return seen.CountDifferences(other) <= kAtEdges; };
        SwitchForAMoment(GetRoots());
        if (!isSame(Look()))
            return "it looks different after it was off and on";
        if (std::string fault = FindPipelineDifference(seen, window); !fault.empty())
            return fault;
        Material& material = *GetGraphicsSettings().m_SpritesDefaultMaterial;
        const auto isSameInstanced = [&]
        {
            material.SetEnableInstancingVariants(true);
            const bool isSameNow = isSame(Look());
            material.SetEnableInstancingVariants(false);
            return isSameNow;
        };
        if (!isSameInstanced())
            return "it looks different with instancing";
        for (GameObject* object : objects) // skeletons are scripts, and no block is stored
            if (auto* renderer = object ? object->GetComponent<SpriteRenderer>() : nullptr)
            {
                renderer->DeactivateDeformableBuffer();
                renderer->SetPropertyBlock(nullptr);
                renderer->SetPropertyBlockForMaterial(0, nullptr);
            }
        seen = Look();
        if (std::string fault = FindWhatVanishes(*camera, seen, [&] { return Look(); }); !fault.empty())
            return fault; // skeletons would have to set the bounds of what they bend
        for (GameObject* root : GetRoots())
        {
            objects.push_back(&*CloneObject(*root));
            DestroyObjectHighLevel(root);
        }
        if (!isSame(Look()))
            return "its clone looks different";
        if (!isSameInstanced())
            return "its clone looks different with instancing";
        SeparateSprites();
        return isSame(Look()) ? "" : "it looks different when each sprite is drawn by itself";
    }

    PackedSprite packed;
    std::vector<PPtr<Object>> assets;
    std::vector<PPtr<Sprite>> sprites;
    std::vector<PPtr<GameObject>> objects;
};

void SpriteStoriesTest::ChangeRenderer(ToldStory& story, SpriteRenderer& renderer)
{
    const auto tell = [&](const char* what, int value)
    { story.Tell("%s of %d becomes %d", what, renderer.GetSortingOrder() / 2 % kMostObjects, value); };
    switch (story.Pick(18))
    {
    case 0:
    {
        const int index = story.Pick(int(sprites.size()));
        tell("sprite", index);
        return renderer.SetSprite(sprites[size_t(index)]);
    }
    case 1:
        tell("colour", 0);
        return renderer.SetColor(ColorRGBAf(float(story.Pick(2)), 1, 0.5F, 0.4F * float(1 + story.Pick(2))));
    case 2:
        tell("flipX", !renderer.GetFlipX());
        return renderer.SetFlipX(!renderer.GetFlipX());
    case 3:
        tell("flipY", !renderer.GetFlipY());
        return renderer.SetFlipY(!renderer.GetFlipY());
    case 4:
    {
        const int interaction = story.Pick(3);
        tell("mask interaction", interaction);
        return renderer.SetMaskInteraction(SpriteMaskInteraction(interaction));
    }
    case 5:
    case 6:
    {
        const int mode = story.Pick(3);
        tell("draw mode", mode);
        return renderer.SetDrawMode(SpriteDrawMode(mode));
    }
    case 7:
    case 8:
    {
        const int size = story.Pick(int(std::size(kSizes)));
        tell("size", size);
        return renderer.SetSize(kSizes[size]);
    }
    case 9:
        tell("tile mode", !renderer.GetTileMode());
        return renderer.SetTileMode(renderer.GetTileMode() ? kSpriteTileContinuous : kSpriteTileAdaptive);
    case 10:
    {
        const int threshold = story.Pick(3);
        tell("threshold, in halves,", threshold);
        return renderer.SetAdaptiveModeThreshold(float(threshold) / 2);
    }
    case 11:
        tell("enabled", !renderer.GetEnabled());
        return renderer.SetEnabled(!renderer.GetEnabled());
    case 12:
        tell("material", -1);
        renderer.GetAndAssignInstantiatedMaterial(0, true);
        return;
    case 13:
    {
        const bool isForMaterial = story.Toss(), isNull = story.Toss();
        tell(isForMaterial ? "block of the material" : "block", !isNull);
        const auto block = MakePropertyBlock(story.Toss() ? Vector4f(1, 0.5F, 1, 1) : Vector4f(0, 1, 1, 0.7F));
        if (isForMaterial)
            renderer.SetPropertyBlockForMaterial(0, isNull ? nullptr : block.Get());
        else
            renderer.SetPropertyBlock(isNull ? nullptr : block.Get());
        return;
    }
    case 14:
    {
        const int point = story.Pick(2);
        tell("sort point", point);
        return renderer.SetSpriteSortPoint(SpriteSortPoint(point));
    }
    case 15:
        tell("bounds, set for a frame,", 0);
        renderer.SetLocalBounds(AABB(Vector3f(0.2F, 0, 0), Vector3f::kOne));
        if (!IsFrameSeen())
            Look();
        return renderer.ResetLocalBounds();
    case 16:
    {
        const bool isBent = story.Toss();
        tell("skeleton", isBent);
        return isBent ? renderer.SetDeformableBuffer(kBentVertices.data()) : renderer.DeactivateDeformableBuffer();
    }
    default:
        tell("bounds, asked for,", 0);
        renderer.GetWorldAABB();
        if (SharedMeshData* mesh = renderer.AcquireCurrentMeshData())
            mesh->Release();
    }
}

void SpriteStoriesTest::ChangeMask(ToldStory& story, SpriteMask& mask)
{
    switch (story.Pick(5))
    {
    case 0:
    {
        const int index = story.Pick(int(sprites.size()));
        story.Tell("sprite of the mask becomes %d", index);
        return mask.SetSprite(sprites[size_t(index)]);
    }
    case 1:
        story.Tell("the mask's cutoff changes");
        return mask.SetAlphaCutoff(mask.GetAlphaCutoff() > 0.5F ? 0.2F : 1);
    case 2:
        story.Tell("the mask has a range: %d", !mask.IsCustomRangeActive());
        return mask.SetCustomRangeActive(!mask.IsCustomRangeActive());
    case 3:
    {
        const auto end = SpriteMask::End(story.Pick(2));
        const auto order = int16_t(story.Pick(4 * kMostObjects));
        story.Tell("end %d of the mask's range becomes %d", end, order);
        return mask.SetSortingOrder(end, order);
    }
    default:
        story.Tell("the mask is on: %d", !mask.GetEnabled());
        return mask.SetEnabled(!mask.GetEnabled());
    }
}

void SpriteStoriesTest::ChangeObject(ToldStory& story, GameObject& object)
{
    Transform& transform = *object.GetTransform();
    const auto self = std::find(objects.begin(), objects.end(), PPtr<GameObject>(&object));
    const auto index = int(self - objects.begin());
    switch (story.Pick(10))
    {
    case 0:
    {
        const Vector3f place(float(story.Pick(8)) * 0.4F - 1.4F, float(story.Pick(8)) * 0.3F - 1, 0);
        story.Tell("%d goes to %g, %g", index, place.x, place.y);
        return transform.SetPosition(place);
    }
    case 1:
        story.Tell("%d turns", index);
        return transform.SetLocalRotation(EulerToQuaternion({0, 0, story.Pick(kAngles)}));
    case 2:
        story.Tell("%d is scaled", index);
        return transform.SetLocalScale(story.Pick(kScales));
    case 3:
    {
        GameObject* parent = objects[size_t(story.Pick(index + 1))]; // of those before it
        parent = parent == &object ? nullptr : parent;
        story.Tell("%d gets another parent: %d", index, parent != nullptr);
        transform.SetParent(parent ? parent->GetTransform() : nullptr);
        return;
    }
    case 4:
        story.Tell("%d is active: %d", index, !object.IsSelfActive());
        return object.SetActive(!object.IsSelfActive());
    case 5:
    {
        const int height = story.Pick(3);
        story.Tell("%d is sorted at %d", index, height);
        return SetOrders(object, height);
    }
    case 6:
        if (auto* group = object.GetComponent<SortingGroup>())
        {
            static constexpr const char* kChanges[] = {"goes", "is switched off or on", "joins the root or leaves it"};
            const int change = MayScriptsDestroy() ? story.Pick(3) : 1;
            story.Tell("the group of %d %s", index, kChanges[change]);
            if (change == 0)
                return DestroyObjectHighLevel(group);
            return change == 1 ? group->SetEnabled(!group->GetEnabled())
                               : group->SetSortAtRoot(!group->GetSortAtRoot());
        }
        story.Tell("%d becomes a group", index);
        AddComponentByName(object, "SortingGroup");
        return SetOrders(object, story.Pick(3));
    case 7:
        if (!MayScriptsDestroy())
            return;
        story.Tell("%d is destroyed", index);
        return DestroyObjectHighLevel(&object);
    case 8:
        if (objects.size() < kMostObjects && transform.GetChildCount() == 0)
        {
            story.Tell("%d is cloned", index);
            Keep(*CloneObject(object));
        }
        return;
    default:
        if (objects.size() < kMostObjects)
        {
            story.Tell("another one comes");
            Add({"Transform", story.Pick(3) > 0 ? "SpriteRenderer" : "SpriteMask"});
        }
    }
}

void SpriteStoriesTest::ChangeAsset(ToldStory& story)
{
    switch (story.Pick(8))
    {
    case 0:
    {
        story.Tell("the moon is painted anew");
        const dynamic_array<ColorRGBA32> pixels(16, ColorRGBA32(255, 200, 0, 255));
        auto& moon = static_cast<Texture2D&>(*assets[1]);
        moon.SetAllPixels32(0, pixels.data(), pixels.size());
        return moon.Apply();
    }
    case 1:
        story.Tell("the atlas goes, and another texture comes");
        packed.DropAtlas();
        assets.push_back(&AddTexture(1, "r"));
        for (GameObject* object : objects) // who tiles it notices with the next change
            if (auto* renderer = object ? object->GetComponent<SpriteRenderer>() : nullptr)
                renderer->SetSize(renderer->GetSize());
        return;
    case 2:
    {
        const int place = story.Pick(4);
        story.Tell("an atlas comes: %d", place);
        return packed.BringAtlas(place);
    }
    case 3:
    {
        const bool isSprite = story.Toss();
        story.Tell("the stored %s is unloaded", isSprite ? "sprite" : "texture");
        return UnloadAsset(isSprite ? GetStoredAsset("flag", 2) : GetStoredTexture(folder));
    }
    case 4:
    {
        PPtr<Sprite>& sprite = sprites[size_t(story.Pick(3))];
        const Vector2f size(float(2 + story.Pick(5)), float(2 + story.Pick(5)));
        story.Tell("sprite %d is destroyed, and one of %g by %g pixels comes", int(&sprite - sprites.data()), size.x,
                   size.y);
        DestroyObjectHighLevel(sprite);
        sprite = &AddSprite({.texture = &static_cast<Texture2D&>(*assets[0]),
                             .rect = {1, 1, size.x, size.y},
                             .pivot = {0.5F * float(story.Pick(3)), 0.5F},
                             .pixelsToUnits = 6,
                             .border = {1, 1, 1, 0}});
        assets.emplace_back(sprite);
        return;
    }
    case 5:
    {
        const bool looksAway = story.Toss();
        story.Tell("the camera looks %s", looksAway ? "away" : "here");
        return LookAway(looksAway);
    }
    default:
        const int index = story.Pick(int(sprites.size()) - 1);
        story.Tell("sprite %d gets another shape", index);
        const Vector2f corner = story.Toss() ? Vector2f(0, 4) : Vector2f(4, 4);
        const Vector2f vertices[] = {{0, 0}, corner, {4, 0}};
        const uint16_t indices[] = {0, 1, 2};
        sprites[size_t(index)]->OverrideGeometry(vertices, 3, indices, 3);
    }
}

void SpriteStoriesTest::Change(ToldStory& story)
{
    GameObject* object = objects[size_t(story.Pick(int(objects.size())))];
    const int kind = story.Pick(8);
    if (kind == 0)
        SeeFrame(
            story, [this] { Look(); }, [&] { Change(story); });
    else if (kind == 1)
        ChangeAsset(story);
    else if (!object)
        return;
    else if (kind < 4)
        ChangeObject(story, *object);
    else if (auto* renderer = object->GetComponent<SpriteRenderer>())
        ChangeRenderer(story, *renderer);
    else
        ChangeMask(story, *object->GetComponent<SpriteMask>());
}

TEST_F(SpriteStoriesTest, LookAsIfBuiltAnew)
{
    TellStoriesOf(*this, {.count = 60, .length = 50});
}
} // namespace
