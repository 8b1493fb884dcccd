/*
 * Tells stories of changes to sixteen objects that overlap and share the default sprite material,
 * and checks that the sharing can't be seen. Begin makes two objects of each kind and lays them
 * out, Change makes one change that the story picks, and End destroys what was made.
 * FindDifference draws the scene in several ways that must all give the same picture. It leaves
 * other materials, orders and groups behind and takes the mask's sprite away, so the scene is no
 * longer the story's after it.
 */
#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Modules/SpriteMask/SpriteMask.h"
#include "Modules/SpriteShape/SpriteShapeBuilder.h"
#include "Modules/SpriteShape/SpriteShapeRenderer.h"
#include "Modules/Tilemap/Rendering/TilemapRenderer.h"
#include "Modules/UI/Canvas.h"
#include "Modules/UI/CanvasManager.h"
#include "Modules/UI/CanvasRenderer.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Lines/LineRenderer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Sprites/Sorting/SortingGroup.h"
#include "Runtime/Sprites/Sorting/SortingGroupManager.h"
#include "Runtime/Sprites/Tests/SpriteScene.h"
#include "Tests/Support/PipelinePictures.h"
#include "Tests/Support/QuarterViews.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/ToldStory.h"

#include <algorithm>
#include <tuple>
#include <vector>

namespace
{
/// Renderers of all kinds lie on top of each other and share a material, as in most 2D games. They look as if each had
/// its own.
struct SharedMaterialStoriesTest : testing::Test, SpriteScene
{
    SharedMaterialStoriesTest()
    {
        Show(sprite, {100, 100}).GetGameObject().SetName("tree"); // the scripts' tiles take it
        Show(sprite, {100, 100}).GetGameObject().SetName("rock");
        RunScript("Game.TilemapCalls", "MakeScenery");
        // The first script object there is, so MakeScenery has to run before; without any, the
        // index would be out of range.
        tile = FindAllObjectsInOrder<MonoBehaviour>()[0];
        AddSmallCamera();
    }

    // --- All kinds ---

    static void MakeSprite(SharedMaterialStoriesTest& stage, GameObject& object)
    {
        Add<SpriteRenderer>(object).SetSprite(&stage.sprite);
    }
    static void MakeLine(SharedMaterialStoriesTest&, GameObject& object)
    {
        auto& line = Add<LineRenderer>(object);
        // The points are relative to the object; in world space, SetPlace couldn't move the line.
        line.SetUseWorldSpace(false);
        line.SetPositionCount(2);
        line.SetPositions(std::vector<Vector3f>{{-0.5F, -0.3F, 0}, {0.5F, 0.3F, 0}});
        line.SetParameter(&LineParameters::widthMultiplier, 0.3F);
        line.ChangeParameters().SetStartColor({1, 0.5F, 0, 1});
    }
    // Makes two kinds from one: the quads differ only in whether their mesh is given vertex
    // colours.
    template <bool kHasColors>
    static void MakeQuad(SharedMaterialStoriesTest& stage, GameObject& object)
    {
        Add<MeshFilter>(object).SetSharedMesh(&stage.MakeMesh(kHasColors));
        Add<MeshRenderer>(object);
    }
    static void MakeTilemap(SharedMaterialStoriesTest& stage, GameObject& object)
    {
        Add<Grid>(object).SetCellSize({0.4F, 0.4F, 0});
        Add<Tilemap>(object).BoxFill({0, 0, 0}, stage.tile, -1, -1, 0, 0);
        Add<TilemapRenderer>(object);
    }
    static void MakeShape(SharedMaterialStoriesTest& stage, GameObject& object)
    {
        static constexpr ShapeAngleRange kAllAround = {0, 360, 1};
        const ShapeSpriteInfo border(&stage.sprite);
        const ShapeBuildPoint points[] = {
            {.position = {-0.4F, -0.4F}}, {.position = {0, 0.4F}}, {.position = {0.4F, -0.4F}}};
        auto& renderer = Add<SpriteShapeRenderer>(object);
        renderer.SetTextures(&stage.stripes, {});
        renderer.SetGeometry({{.isClosed = true, .hasFill = true, .fillSize = {0.4F, 0.4F}},
                              points,
                              {&kAllAround, 1},
                              {&border, 1},
                              {}});
    }
    static void MakeParticles(SharedMaterialStoriesTest&, GameObject& object)
    {
        auto& system = Add<ParticleSystem>(object);
        // The system neither starts by itself nor emits, so the one particle set below is all
        // there is to see.
        system.GetMainSettings().playOnAwake = false;
        system.GetModules().emission.enabled = false;
        ParticleRecord particle = {};
        particle.axisOfRotation = {0, 1, 0};
        particle.startSize = {0.6F, 0.6F, 0.6F};
        particle.color = ColorRGBA32(255, 0, 200, 255);
        particle.startLifetime = particle.remainingLifetime = 5;
        particle.meshIndex = -1;
        std::vector<ParticleRecord> particles(1, particle);
        system.SetParticles(particles, 0);
    }
    static void MakeCanvas(SharedMaterialStoriesTest& stage, GameObject& object)
    {
        AddComponentByName(object, "RectTransform");
        // In world space, SetPlace and SetOrder can lay the canvas among the renderers.
        Add<Canvas>(object).SetRenderMode(Canvas::kWorldSpace);
        auto& image = Add<CanvasRenderer>(object);
        image.SetMesh(&stage.MakeMesh(true));
        image.SetMaterialCount(1);
        image.SetTexture(&stage.stripes);
    }
    struct Kind
    {
        const char* name;
        void (*make)(SharedMaterialStoriesTest& stage, GameObject& object);
    };
    static constexpr Kind kKinds[] = {{"sprite", &MakeSprite},
                                      {"line", &MakeLine},
                                      {"mesh", &MakeQuad<false>},
                                      {"tilemap", &MakeTilemap},
                                      {"shape", &MakeShape},
                                      {"particle", &MakeParticles},
                                      {"coloured mesh", &MakeQuad<true>},
                                      {"canvas", &MakeCanvas}};
    // An object's index also tells its kind, so Begin has to add the objects in the order of this
    // array. With eight kinds, object 11 is a tilemap, as object 3 is.
    static const Kind& GetKind(size_t index) { return kKinds[index % std::size(kKinds)]; }
    Mesh& MakeMesh(bool hasColors);

    // --- The story ---

    void Begin()
    {
        // Needed for each story, since Change and FindDifference may have taken the sprite away in
        // the one before.
        mask.SetSprite(&sprite);
        for (size_t i = 0; i < 2 * std::size(kKinds); ++i)
        {
            GameObject& object = MakeGameObject("thing", Vector3f::kZero);
            objects.push_back(&object);
            GetKind(i).make(*this, object);
            // SetMaterial goes by this count, so it must be set first: a shape gets two slots and
            // other renderers one. A canvas has no Renderer; MakeCanvas has already set the count
            // of its image.
            if (auto* renderer = object.GetComponent<Renderer>())
                renderer->SetMaterialCount(renderer->Is<SpriteShapeRenderer>() ? 2 : 1);
            SetMaterial(object, *GetGraphicsSettings().m_SpritesDefaultMaterial);
        }
        // Runs only when all objects exist, because SetPlace multiplies by their number. They form
        // two rows of eight, 0.4 apart and so closer than the quads are wide (0.6), which makes
        // neighbours overlap. Object 9 goes to x = -1 and y = 0.2.
        for (size_t i = 0; i < objects.size(); ++i)
            SetPlace(i, 0.4F * float(i % 8) - 1.4F, 0.6F * float(i / 8) - 0.4F, 0);
    }
    void End()
    {
        // The objects go first, as they still use the meshes and materials in the other list.
        for (GameObject* object : objects)
            DestroyObjectHighLevel(object);
        for (Object* owned : own)
            DestroyObjectHighLevel(owned);
        objects.clear();
        own.clear();
    }
    static void SetMaterial(GameObject& object, Material& material)
    {
        // An object with a canvas has no Renderer, so it has to be dealt with before the
        // dereference below.
        if (auto* image = object.GetComponent<CanvasRenderer>())
            return image->SetMaterial(&material, 0);
        auto& renderer = *object.GetComponent<Renderer>();
        for (int32_t i = 0; i < renderer.GetMaterialCount(); ++i)
            renderer.SetMaterial(material.GetInstanceID(), i);
    }
    /// Sets an object's place in the drawing order. Objects with equal orders must not be equally far away.
    static void SetOrder(GameObject& object, int order)
    {
        if (auto* canvas = object.GetComponent<Canvas>())
            canvas->SetSortingOrder(int16_t(order));
        else
            object.GetComponent<Renderer>()->SetSortingOrder(int16_t(order));
    }
    // Reads the order from where SetOrder writes it, so that OrderByDistance and FindDifference
    // can treat canvases and renderers alike.
    static int GetOrder(const GameObject& object)
    {
        const auto* canvas = object.GetComponent<Canvas>();
        return canvas ? canvas->GetSortingOrder() : object.GetComponent<Renderer>()->GetSortingOrder();
    }
    void SetPlace(size_t index, float x, float y, int distance)
    {
        // Every pair of distance and index gets a depth of its own, so no two objects are equally
        // far away, as SetOrder demands for equal orders. Of 16 objects, number 3 at distance 2
        // has place 2 * 16 + 3 = 35 and thus z = 1.75.
        constexpr float kStep = 0.05F;
        const size_t place = size_t(distance) * objects.size() + index;
        objects[index]->GetTransform()->SetPosition({x, y, kStep * float(place)});
    }
    /// Sorts the objects as a painter would lay them, the farthest first.
    void OrderByDistance()
    {
        // Tuples compare from left to right: first the present order, then the negated z. Of two
        // objects with equal orders at z = 1.75 and z = 0.45, the first is farther away, and it
        // comes first since -1.75 is less than -0.45. The pointers never decide, as SetPlace gives
        // no depth twice.
        std::vector<std::tuple<int, float, GameObject*>> all;
        for (GameObject* object : objects)
            all.emplace_back(GetOrder(*object), -object->GetTransform()->GetPosition().z, object);
        std::sort(all.begin(), all.end());
        // The orders become 0 to 15 without duplicates, so from here on distance no longer
        // matters.
        for (size_t i = 0; i < all.size(); ++i)
            SetOrder(*std::get<GameObject*>(all[i]), int(i));
    }
    void Change(ToldStory& story);
    // Static and without arguments, so that FindPipelineDifference can call it for the frames that
    // it draws itself.
    static void EmitCanvases()
    {
        GetCanvasManager()->UpdateCanvasesForRendering(false);
        GetCanvasManager()->EmitCanvasGeometry();
    }
    Picture Look()
    {
        EmitCanvases();
        RenderFrame();
        // Intermediate renderers are cleared once the frame is drawn; otherwise those of one look
        // could show up again in the next.
        GetRendererScene().ClearIntermediateRenderers();
        CameraDataMap::ClearAllIntermediateRenderers();
        return window.GetPicture();
    }
    /// Cuts out the part that the small camera shows.
    static Picture CutOut(const Picture& all)
    {
        // Takes the last 60 pixels of each of the first 60 rows, at four bytes a pixel. In a
        // picture 200 wide, the first row ends at byte 800 and its part begins at byte 560. The
        // picture must be at least 60 pixels wide and high, or the iterators would leave it.
        constexpr uint32_t kWidth = 60, kHeight = 60;
        Picture part = {kWidth, kHeight, {}};
        for (uint32_t y = 0; y < kHeight; ++y)
        {
            const auto end = all.rows.begin() + ptrdiff_t((y + 1) * all.width * 4);
            part.rows.insert(part.rows.end(), end - kWidth * 4, end);
        }
        return part;
    }
    // Returns the first fault found, or an empty string. The later checks build on each other:
    // each one changes the scene further and compares it with a picture taken before, so their
    // order matters.
    std::string FindDifference()
    {
        // So many pixels may differ once materials, orders or groups have been changed. The small
        // camera's picture has to match exactly.
        constexpr size_t kAtEdges = 4;
        const Picture seen = Look();
        if (std::string fault = FindWhatVanishes(*camera, seen, [&] { return Look(); }); !fault.empty())
            return fault;
        if (std::string fault = FindPipelineDifference(seen, window, 0, &EmitCanvases); !fault.empty())
            return fault;
        // With the other camera off, the small one has to manage without anything that was set up
        // for it. Only the cut-out is compared, since the small camera doesn't fill the rest.
        camera->SetEnabled(false);
        const Picture small = Look();
        camera->SetEnabled(true);
        if (CutOut(seen).CountDifferences(CutOut(small)) > 0)
            return "the small camera shows something else when it is alone";
        // With a material each, the objects have nothing left to share, so whatever one of them
        // took over from another by sharing shows up as a difference.
        for (GameObject* object : objects)
        {
            Material& material =
                *Material::CreateMaterial(*GetGraphicsSettings().m_SpritesDefaultMaterial->GetShader(), 0);
            own.push_back(&material);
            SetMaterial(*object, material);
        }
        if (seen.CountDifferences(Look()) > kAtEdges)
            return "they look different with a material each";
        // Replaces the ties between equal orders by distinct orders that follow the distance. If
        // the picture stays the same, the ties had been resolved by distance before.
        OrderByDistance();
        if (seen.CountDifferences(Look()) > kAtEdges)
            return "they don't lie as a painter would lay them";

        mask.SetSprite(nullptr); // groups don't know it
        // The first picture was taken with the mask, so the groups need a new one to be compared
        // with.
        const Picture unmasked = Look();
        for (GameObject* object : objects)
        {
            // Canvases get no group and keep the order that OrderByDistance gave them, so they
            // still fit in between the groups.
            if (!object->GetComponent<Renderer>())
                continue;
            // The order moves from the renderer to a group of its own. It has to be read before
            // the next line sets the renderer's order to 0.
            Add<SortingGroup>(*object).SetSortingOrder(int16_t(GetOrder(*object)));
            SetOrder(*object, 0);
        }
        // The groups are new, and the manager has to work them out before the frame is drawn.
        GetSortingGroupManager().Update();
        return unmasked.CountDifferences(Look()) <= kAtEdges ? "" : "they look different in groups";
    }

    Texture2D& stripes = AddTexture(4, "rrrr"
                                       "gggg"
                                       "rrrr"
                                       "bbbb");
    // The four pixels in the middle all differ, so a sprite that is turned or mirrored doesn't
    // look the same. Four pixels at 7 per unit make it about 0.57 units wide, more than the 0.4
    // between neighbours in Begin.
    Sprite& sprite = AddSprite({.texture = &AddTexture(4, "wwww"
                                                          "wkrw"
                                                          "wgbw"
                                                          "wwww"),
                                .rect = {0, 0, 4, 4},
                                .pixelsToUnits = 7});
    SpriteMask& mask = Add<SpriteMask>(MakeGameObject("mask", Vector3f::kZero));
    PPtr<Object> tile;
    std::vector<GameObject*> objects;
    // Meshes from MakeMesh and materials from FindDifference, which End has to destroy.
    std::vector<Object*> own;
};

Mesh& SharedMaterialStoriesTest::MakeMesh(bool hasColors)
{
    Mesh& mesh = *Mesh::Create();
    own.push_back(&mesh);
    const Vector3f corners[] = {{-0.3F, -0.3F, 0}, {-0.3F, 0.3F, 0}, {0.3F, 0.3F, 0}, {0.3F, -0.3F, 0}};
    constexpr float kTexCoords[] = {0, 0, 0, 1, 1, 1, 1, 0};
    // The corners go round from the lower left, and the two triangles share the diagonal from
    // corner 0 to corner 2.
    constexpr uint16_t kIndices[] = {0, 1, 2, 0, 2, 3};
    const ColorRGBA32 colors[] = {{255, 255, 0, 255}, {255, 0, 0, 255}, {0, 255, 0, 255}, {0, 0, 255, 255}};
    mesh.SetVertices(corners, 4);
    mesh.SetUv(0, kTexCoords, 2, 4);
    // With a count of 0, no colours are handed over, although the array is there in both cases.
    mesh.SetColors32(colors, hasColors ? 4 : 0);
    mesh.SetIndices(kIndices, 6, 0, kPrimitiveTriangles);
    return mesh;
}

// Makes one change. Object, value and kind of change are picked up front, so even a change that
// has no use for the object or the value takes at least three picks.
void SharedMaterialStoriesTest::Change(ToldStory& story)
{
    const auto index = size_t(story.Pick(int(objects.size())));
    const int value = story.Pick(4);
    GameObject& object = *objects[index];
    // Null for a canvas, so the cases below have to check it or ask for the Canvas.
    auto* const renderer = object.GetComponent<Renderer>();
    const auto tell = [&](const char* what)
    { story.Tell("%s of %d, a %s: %d", what, int(index), GetKind(index).name, value); };
    // The mask interaction has two of the nine numbers, and 7 ends up in the default case.
    switch (story.Pick(9))
    {
    // The change inside the frame comes from this method too, so frames can nest until another
    // number than 8 is picked.
    case 8:
        return SeeFrame(
            story, [this] { Look(); }, [&] { Change(story); });
    case 0:
        tell("order");
        return SetOrder(object, value);
    case 1:
    case 2:
    {
        // The values 0 to 3 become 0, 1, 2 and 0, which covers all three interactions.
        const auto interaction = SpriteMaskInteraction(value % 3);
        tell("mask interaction");
        // An object has at most one of these components. Meshes and canvases have none, so for
        // them the change is told but does nothing.
        if (auto* masked = object.GetComponent<SpriteRenderer>())
            masked->SetMaskInteraction(interaction);
        if (auto* masked = object.GetComponent<LineRenderer>())
            masked->SetMaskInteraction(interaction);
        if (auto* masked = object.GetComponent<SpriteShapeRenderer>())
            masked->SetMaskInteraction(interaction);
        if (auto* masked = object.GetComponent<ParticleSystemRenderer>())
            masked->SetMaskInteraction(interaction);
        if (auto* masked = object.GetComponent<TilemapRenderer>())
        {
            // The settings are handed over as a whole, so they are copied first to keep the other
            // ones as they are.
            TilemapRendererSettings settings = masked->GetSettings();
            settings.maskInteraction = interaction;
            masked->SetSettings(settings);
        }
        return;
    }
    case 3:
    {
        tell("block");
        // Bit 0 of the value chooses the tint and bit 1 the texture, so 3 brings both. For 0 the
        // block isn't used: null is set instead, in place of any block from an earlier change.
        const auto block = MakePropertyBlock(value & 1 ? Vector4f(1, 0.5F, 1, 0.8F) : Vector4f(1, 1, 1, 1),
                                             value & 2 ? &stripes : nullptr);
        if (renderer)
            renderer->SetPropertyBlock(value == 0 ? nullptr : block.Get());
        return;
    }
    case 4:
        tell("switch");
        // Only 0 switches the object off; 1 to 3 show it, also after an earlier change has hidden
        // it.
        return renderer ? renderer->SetEnabled(value > 0) : object.GetComponent<Canvas>()->SetEnabled(value > 0);
    case 5:
        tell("place");
        // Four columns and four rows for sixteen objects make them pile up more than Begin does.
        // Object 5 with value 1 goes to x = -0.3 and y = -0.2 at distance 1, which is place 21 and
        // z = 1.05.
        return SetPlace(index, 0.5F * float(value) - 0.8F, 0.2F * float(index % 4) - 0.4F, value % 3);
    case 6:
        story.Tell("the mask's sprite: %d", value > 0);
        return mask.SetSprite(value > 0 ? &sprite : nullptr);
    default:
        story.Tell("instancing: %d", value % 2);
        // This changes the shared material itself, and so all objects that use it at once.
        GetGraphicsSettings().m_SpritesDefaultMaterial->SetEnableInstancingVariants(value % 2 != 0);
    }
}

TEST_F(SharedMaterialStoriesTest, LookAsIfEachHadItsOwn)
{
    // Three times 4/7 makes the mask about 1.7 units wide, while Begin spreads the objects over
    // 2.8, so some of them reach beyond it.
    mask.GetTransform().SetLocalScale({3, 3, 1});
    TellStoriesOf(*this, {.count = 100, .length = 30});
}
} // namespace
