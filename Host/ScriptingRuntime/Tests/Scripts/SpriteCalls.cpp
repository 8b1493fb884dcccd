/*
 * Checks sprites, their vertex and bone data, sprite renderers and atlases. The first three checks
 * use the sprite renderer of the object "hero" in the scene and work on it directly, so changes
 * made by CheckRenderers stay on it. The second half offers several ways of answering a request
 * for an atlas: at once, later, with an exception or not at all. Each of them replaces the handler
 * set before, so the last one chosen decides. CheckAtlas then looks into an atlas that is already
 * loaded.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Sprites.h"

#include <algorithm>

using namespace QuarnEngine;

namespace
{
SpriteRenderer* GetHero()
{
    // The result is not tested for null: the scene must have this object, with a SpriteRenderer.
    return GameObject::Find("hero")->GetComponent<SpriteRenderer>();
}

void CheckSprites()
{
    Texture2D* texture = GetHero()->GetSprite()->GetTexture();
    auto* maps = Array<SecondarySpriteTexture>::New(2);
    (*maps)[0] = {System::String::New("_NormalMap"), texture};
    // Copies the pointer to the maps, not the maps, so the name filled in below is seen by the
    // second call.
    const auto create = [=] {
        return Sprite::Create(texture, {0, 0, 64, 32}, {0.5F, 0.25F}, 16, 0, SpriteMeshType::kFullRect, {}, false,
                              maps);
    };
    ExpectThrows<System::ArgumentException>(create); // the second map has no name
    // Without a texture there is no sprite, but no exception either.
    Expect(!Sprite::Create(nullptr, {0, 0, 8, 8}, {}));
    (*maps)[1].name = System::String::New("_MaskMap");
    Sprite* sprite = create();
    Expect(sprite->GetTexture() == texture && sprite->GetRect() == Rect{0, 0, 64, 32});
    // The pivot is given as a fraction and returned in pixels: 0.5 * 64 = 32 and 0.25 * 32 = 8.
    Expect(sprite->GetPivot().x == 32 && sprite->GetPivot().y == 8);
    // At 16 pixels per unit the sprite is 4 by 2 units. The pivot lies 0.5 above the lower edge
    // and the middle 1 above it, so the centre is at 0.5.
    Expect(sprite->GetBounds().center == Vector3{0, 0.5F, 0} && sprite->GetBounds().extents.x == 2);

    const auto getMaps = [=](Array<SecondarySpriteTexture>* results)
    { return CallEngine<"QuarnEngine.Sprite::GetSecondaryTextures", int32_t>(sprite, results); };
    auto* found = Array<SecondarySpriteTexture>::New(3);
    // The array has room for three, but only the two maps are written and counted.
    Expect(getMaps(found) == 2 && (*found)[0].name->Utf8() == "_NormalMap" && (*found)[0].texture == texture);
    // The second map has a name and no texture; the third entry was not touched.
    Expect(!(*found)[1].texture && !(*found)[2].name);
    ExpectThrows<System::ArgumentNullException>([=] { getMaps(nullptr); });
    const auto getMap = [=](int32_t index)
    { return CallEngine<"QuarnEngine.Sprite::GetSecondaryTexture", Texture2D*>(sprite, index); };
    Expect(getMap(0) == texture && !getMap(-1) && !getMap(2));

    // Vertices are given in pixels of the rectangle. {0, 32} ends up at (32 - 8) / 16 = 1.5 units
    // above the pivot, and at the upper edge of the texture.
    sprite->OverrideGeometry(Array<Vector2>::New({{0, 0}, {0, 32}, {64, 0}}), Array<uint16_t>::New({0, 1, 2}));
    Expect(sprite->GetTriangles()->Length() == 3 && sprite->GetVertices()->Length() == 3);
    Expect((*sprite->GetVertices())[1].y == 1.5F && (*sprite->GetUVs())[1].y == 1);

    // Starts with five entries, to show that a failed GetPhysicsShape leaves the list alone and a
    // successful one replaces what is in it.
    auto* points = New<List<Vector2>>();
    for (int i = 0; i < 5; ++i)
        points->Add({});
    sprite->SetPhysicsShapeCount(1);
    sprite->SetPhysicsShape(0, Array<Vector2>::New({{32, 8}, {32, 24}, {48, 8}}));
    // Two points do not make a shape. As the count is 1, shape 1 below is out of range.
    ExpectThrows<System::ArgumentException>([=] { sprite->SetPhysicsShape(0, Array<Vector2>::New(2)); });
    ExpectThrows<System::IndexOutOfRangeException>([=] { sprite->GetPhysicsShape(1, points); });
    Expect(points->Count() == 5);
    sprite->GetPhysicsShape(0, points);
    // {32, 24} less the pivot {32, 8} is {0, 16} pixels, or {0, 1} units.
    Expect(points->Count() == 3 && (*points)[1].x == 0 && (*points)[1].y == 1);
}

// Receives what GetChannelInfo_Injected returns, so the order and types of the fields must stay as
// they are.
struct SpriteBufferInfo
{
    void* buffer;
    int32_t count, offset, stride;
};

/// Changes a sprite's vertices as packages do that animate sprites.
void CheckSpriteData()
{
    Sprite* sprite = Sprite::Create({0, 0, 10, 10}, {0, 0}, 0);
    // Zero pixels per unit becomes 100.
    Expect(sprite->GetPixelsPerUnit() == 100 && !sprite->GetTexture());
    const Vector3 corners[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}};
    // Has to come before the data: SetChannelData gets a bare pointer, and only the vertex count
    // tells how many corners to read.
    CallEngine<"QuarnEngine.Q2D.SpriteDataAccessExtensions::SetVertexCount">(sprite, 3);
    Expect(sprite->GetUVs()->Length() == 3);
    CallEngine<"QuarnEngine.Q2D.SpriteDataAccessExtensions::SetChannelData">(sprite, 0, corners);
    const auto info =
        CallEngine<"QuarnEngine.Q2D.SpriteDataAccessExtensions::GetChannelInfo_Injected", SpriteBufferInfo>(sprite, 0);
    // The stride equals the size of a Vector3, so the positions lie without gaps and can be
    // compared as a plain array.
    Expect(info.count == 3 && info.stride == sizeof(Vector3));
    Expect(std::equal(corners, corners + 3, static_cast<Vector3*>(info.buffer)));
    const auto has = [=](int32_t channel)
    { return CallEngine<"QuarnEngine.Q2D.SpriteDataAccessExtensions::HasVertexAttribute", bool>(sprite, channel); };
    Expect(has(0) && !has(1) && !has(-1));

    // The first bone stays blank, without a name, and is accepted.
    auto* bones = Array<SpriteBone>::New(2);
    (*bones)[1] = {System::String::New("arm"), nullptr, {1, 2, 3}, {}, 4, 0, {5, 6, 7, 8}};
    const auto setBones = [](Sprite* sprite, Array<SpriteBone>* bones)
    { CallEngine<"QuarnEngine.Q2D.SpriteDataAccessExtensions::SetBoneData">(sprite, bones); };
    const auto getBones = [=]
    { return CallEngine<"QuarnEngine.Q2D.SpriteDataAccessExtensions::GetBoneInfo", Array<SpriteBone>*>(sprite); };
    setBones(sprite, bones);
    const SpriteBone& arm = (*getBones())[1];
    Expect(arm.name->Utf8() == "arm" && arm.position.z == 3 && arm.length == 4 && arm.color.a == 8);
    // A null array removes the bones, whereas a null sprite throws.
    setBones(sprite, nullptr);
    Expect(getBones()->Length() == 0);
    ExpectThrows<System::ArgumentNullException>([=] { setBones(nullptr, bones); });

    // The first has its vertices moved, the second only its bounds; the others are left out.
    SpriteRenderer* hero = GetHero();
    auto* renderers = Array<SpriteRenderer*>::New(3);
    (*renderers)[0] = (*renderers)[2] = hero;
    Vector3 moved[4];
    // The hero is in places 0 and 2, and place 1 has no renderer. Place 2 has no buffer, and the
    // count of 4 goes past the three renderers.
    const void* buffers[] = {moved, moved, nullptr, moved};
    const int32_t sizes[] = {sizeof moved, sizeof moved, sizeof moved, sizeof moved};
    const Bounds bounds[] = {{{}, {1, 2, 3}}, {}, {}, {}};
    const auto deform = [&](int32_t count)
    {
        CallEngine<"QuarnEngine.Q2D.SpriteRendererDataAccessExtensions::SetBatchDeformableBufferAndLocalAABBArray">(
            renderers, &buffers[0], &sizes[0], &bounds[0], count);
    };
    deform(4);
    Expect(CallEngine<"QuarnEngine.Q2D.SpriteRendererDataAccessExtensions::IsUsingDeformableBuffer", bool>(
        hero, static_cast<void*>(moved)));
    // Comes from place 0. Had place 2 been applied as well, its empty bounds would have replaced
    // these.
    Expect(hero->GetLocalBounds().extents.y == 2);
    // The vertices are in a local array, so the hero must stop using them before this function
    // ends. The bounds are the sprite's own again.
    CallEngine<"QuarnEngine.Q2D.SpriteRendererDataAccessExtensions::DeactivateDeformableBuffer">(hero);
    Expect(hero->GetLocalBounds().extents.y == 0.5F);
}

int32_t s_ChangeCount;

void CheckRenderers()
{
    SpriteRenderer* hero = GetHero();
    s_ChangeCount = 0;
    // Called within SetSprite, so the count can be checked right after it. Setting null counts as
    // a change too.
    hero->onSpriteChanged = [](SpriteRenderer* renderer) { ++s_ChangeCount; };
    Sprite* sprite = hero->GetSprite();
    hero->SetSprite(nullptr);
    Expect(!hero->GetSprite() && s_ChangeCount == 1);
    hero->SetSprite(sprite);
    Expect(hero->GetSprite() == sprite && s_ChangeCount == 2);

    hero->SetColor({1, 0.5F, 0, 1});
    Expect(hero->GetColor().g == 0.5F);
    hero->SetDrawMode(SpriteDrawMode::kSliced);
    hero->SetSize({4, 3});
    // When sliced, the size set here replaces the sprite's own: a width of 4 gives an extent of 2.
    // The bounds asked for with mode 0 below are still those of the plain sprite, 0.5.
    Expect(hero->GetSize().x == 4 && hero->GetLocalBounds().extents.x == 2);
    const Bounds simple = CallEngine<"QuarnEngine.SpriteRenderer::Internal_GetSpriteBounds_Injected", Bounds>(hero, 0);
    Expect(simple.extents.x == 0.5F);

    auto* group = hero->GetGameObject()->AddComponent<SortingGroup>();
    group->SetSortingOrder(40000);
    // Wraps in 16 bits like a renderer's order: 40000 - 65536.
    Expect(group->GetSortingOrder() == -25536);
    const auto getGroup = [](int32_t index)
    { return CallEngine<"QuarnEngine.Rendering.SortingGroup::GetSortingGroupByIndex", SortingGroup*>(index); };
    SortingGroup::UpdateAll();
    // The index is read after UpdateAll and must lead back to the same group. Numbers that belong
    // to no group give null.
    Expect(getGroup(CallEngine<"QuarnEngine.Rendering.SortingGroup::get_index", int32_t>(group)) == group);
    Expect(!getGroup(-1) && !getGroup(0xFFFFF));

    auto* mask = New<GameObject>("mask")->AddComponent<SpriteMask>();
    mask->SetSprite(sprite);
    Expect(mask->GetSprite() == sprite);
}

const auto s_SpriteCalls = Class<void>("Game.SpriteCalls")
                               .StaticMethod("CheckSprites", &CheckSprites)
                               .StaticMethod("CheckSpriteData", &CheckSpriteData)
                               .StaticMethod("CheckRenderers", &CheckRenderers);

// --- Atlases ---

void RegisterAtlas(const std::string& tag)
{
    // Finds only atlases that are loaded already. If none has the tag, nothing is registered and
    // nobody is told.
    for (SpriteAtlas* atlas : *Object::FindObjectsOfType<SpriteAtlas>())
        if (atlas->GetTag() == tag)
            SpriteAtlasManager::Register(atlas);
}

void CheckAtlas()
{
    // Takes the first atlas found, so there must be one, and no other.
    SpriteAtlas* atlas = (*Object::FindObjectsOfType<SpriteAtlas>())[0];
    Sprite* moon = atlas->GetSprite("Moon");
    // Each call makes a new copy of the sprite, so asking twice gives two different objects.
    Expect(moon->GetName() == "Moon(Clone)" && moon->IsPacked() && moon != atlas->GetSprite("Moon"));
    Expect(!atlas->GetSprite("Sun"));
    auto* sprites = Array<Sprite*>::New(3);
    // Two sprites are counted and the third place stays empty. A sprite that cannot be loaded
    // keeps its place as null and is still part of the 2.
    Expect(atlas->GetSpriteCount() == 2 && atlas->GetSprites(sprites) == 2 && (*sprites)[0] && !(*sprites)[2]);
    Expect(!(*sprites)[1]); // its file is gone
    Expect(atlas->GetSprites(Array<Sprite*>::New(0)) == 0);
    SpriteAtlasManager::Register(nullptr);
}

// LoadLater sets a handler that does nothing, so the request stays open until Load registers
// "sky". Ignore removes the handler altogether.
const auto s_AtlasLoader =
    Class<void>("Game.AtlasLoader")
        .StaticMethod("LoadWhenAsked", [] { SpriteAtlasManager::atlasRequested = &RegisterAtlas; })
        .StaticMethod("LoadLater", [] { SpriteAtlasManager::atlasRequested = [](const std::string&) {}; })
        .StaticMethod("Load", [] { RegisterAtlas("sky"); })
        .StaticMethod("Fail",
                      []
                      {
                          SpriteAtlasManager::atlasRequested = [](const std::string& tag)
                          { Throw<System::InvalidOperationException>("no " + tag); };
                      })
        .StaticMethod("LoadSkyAlone",
                      []
                      {
                          SpriteAtlasManager::atlasRequested = [](const std::string& tag)
                          {
                              // Fails before registering anything, so only "sky" is ever answered.
                              if (tag != "sky")
                                  Throw<System::InvalidOperationException>("no " + tag);
                              RegisterAtlas(tag);
                          };
                      })
        .StaticMethod("Ignore", [] { SpriteAtlasManager::atlasRequested = nullptr; })
        .StaticMethod("CheckAtlas", &CheckAtlas);
} // namespace
