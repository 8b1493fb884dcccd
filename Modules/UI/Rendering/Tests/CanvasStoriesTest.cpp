#include "Modules/UI/Tests/CanvasScene.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Tests/Support/MessageAnswer.h"
#include "Tests/Support/PipelinePictures.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/ToldStory.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <map>

namespace
{
constexpr Vector2f kSizes[] = {{20, 20}, {60, 10}, {90, 70}, {5, 40}};
constexpr int kOtherLayer = 5; // which the camera may not see
constexpr Rectf kClips[] = {{-50, -30, 60, 50}, {0, 0, 100, 20}, {-10, -10, 5, 5}};

/// Hears what scripts do, and answers at once.
class LayoutListener : public Component
{
    DECLARE_NATIVE_CLASS(LayoutListener, Component, 5435)

public:
    using Component::Component;
    static void InitializeClass()
    {
        MessageAnswer::Register(GetClassType(), {&kOnRectTransformDimensionsChange, &kOnCanvasGroupChanged,
                                                 &kOnTransformParentChanged, &kOnCanvasHierarchyChanged});
    }
};
REGISTER_NATIVE_CLASS(LayoutListener, "Test", {.initialize = &LayoutListener::InitializeClass})

/// Images, groups and canvases within canvases change while they are shown. In the end they look as if they had always
/// been so: switched off and on, and put together anew.
struct CanvasStoriesTest : testing::Test, CanvasScene
{
    CanvasStoriesTest()
    {
        for (const int texture : {1, 2})
            MakeTexture(texture);
        textures[3] = GetStoredTexture(folder);
        camera->GetTransform().SetPosition({100, 50, -150});
        camera->SetOrthographic(true);
        camera->SetOrthographicSize(50);
        camera->SetClearFlags(kCameraClearSolidColor);
    }

    void MakeTexture(int index)
    {
        const ColorRGBA32 pixels[] = {{255, 255, 255, 255}, {90, 90, 90, 255}, {0, 0, 0, 0}, {255, 160, 40, 255}};
        Texture2D* const texture = textures[index] = Texture2D::Create();
        texture->InitTexture(2, 1, kTextureFormatRGBA32);
        texture->SetFilterMode(kTexFilterPoint);
        texture->SetAllPixels32(0, pixels + 2 * (index - 1), 2);
        texture->Apply();
    }
    /// Images that had it have none afterwards.
    void ReplaceTexture(int index)
    {
        DestroyObjectHighLevel(textures[index]);
        MakeTexture(index);
        for (Image& image : images)
            image.texture = image.texture == index ? 0 : image.texture;
    }

    /// The settings of an image. Clones don't have them until scripts set them.
    struct Image
    {
        Vector2f size;
        ColorRGBAf color;
        int texture = 0;
        int material = kPlain;
        int clip = -1; // or one of the above
        bool isSoft = false;
        bool isCulled = false;
        bool comesTwice = false;    // also behind its children, as masks always do
        bool hasPlainAlpha = false; // of another texture
        bool hasMaterials = true;
    };
    enum
    {
        kPlain,
        kOther,
        kMask,   ///< shows what is masked below it
        kMasked, ///< is seen only there
        kMaskEnd,
        kMaterialCount
    };
    static PPtr<Material> MakeMaterial(int kind)
    {
        constexpr float kKeep = 0, kReplace = 2, kEqual = 3, kAlways = 8;
        Material& material = *Material::CreateMaterial(*Canvas::GetDefaultMaterial()->GetShader(), 0);
        material.SetFloat(FastPropertyName("_Stencil"), kind == kMask || kind == kMasked);
        material.SetFloat(FastPropertyName("_StencilComp"), kind == kMasked ? kEqual : kAlways);
        material.SetFloat(FastPropertyName("_StencilOp"), kind == kMask || kind == kMaskEnd ? kReplace : kKeep);
        material.SetFloat(FastPropertyName("_ColorMask"), kind == kMaskEnd ? 0 : 15);
        return &material;
    }
    void Give(const Image& image, CanvasRenderer& renderer) const
    {
        Paint(renderer, image.size, image.color, textures[image.texture]);
        renderer.SetMaterial(materials[image.material], 0);
        renderer.SetClippingSoftness(image.isSoft ? Vector2f(8, 4) : Vector2f(0, 0));
        image.clip < 0 ? renderer.DisableRectClipping() : renderer.EnableRectClipping(kClips[image.clip]);
        renderer.SetCull(image.isCulled);
        renderer.SetAlphaTexture(image.hasPlainAlpha ? (Texture2D*)textures[3] : nullptr);
        const bool comesTwice = image.comesTwice || image.material == kMask;
        renderer.SetHasPopInstruction(comesTwice);
        renderer.SetMaterialCount(comesTwice, CanvasRenderer::kPopMaterials);
        if (comesTwice)
            renderer.SetMaterial(materials[image.material == kMask ? kMaskEnd : kOther], 0,
                                 CanvasRenderer::kPopMaterials);
        if (!image.hasMaterials)
            renderer.SetMaterialCount(0);
    }

    void Begin()
    {
        things.clear();
        images.clear();
        scales.clear();
        top = &Make("top", {"RectTransform"});
        for (int i = 0; i < 2; ++i)
        {
            AddThing({"RectTransform", "Canvas"}, *top);
            Canvas& canvas = *things.back()->GetComponent<Canvas>();
            canvas.SetRenderMode(Canvas::kScreenSpaceOverlay);
            canvas.SetSortingOrder(int16_t(i));
            for (int image = 0; image < 3; ++image)
            {
                AddThing({"RectTransform", "CanvasRenderer"}, canvas.GetGameObject());
                things.back()->GetTransform()->SetLocalPosition({60 * float(image) - 60, 30 * float(i) - 15, 0});
            }
        }
    }
    void End()
    {
        DestroyObjectHighLevel(top);
        for (Material* material : ownMaterials)
            DestroyObjectHighLevel(material);
        ownMaterials.clear();
    }
    void AddThing(std::initializer_list<const char*> components, const GameObject& parent)
    {
        const size_t index = things.size();
        GameObject& thing = Make(std::to_string(index).c_str(), components, parent.GetTransform());
        AddComponentByName(thing, "LayoutListener");
        things.push_back(&thing);
        images.push_back({kSizes[index % std::size(kSizes)], {1, 0.6F, float(index % 3) / 2, 1}});
        if (auto* renderer = thing.GetComponent<CanvasRenderer>())
            Give(images.back(), *renderer);
    }

    /// Game objects in it are things, too, with the images of their originals.
    void AddClone(GameObject& original)
    {
        Object* const clone = InstantiateObjectWithParent(original, *original.GetTransform()->GetParent(), false);
        if (clone)
            NameClones(static_cast<GameObject&>(*clone));
    }
    void NameClones(GameObject& clone)
    {
        const auto original = size_t(atoi(clone.GetName()));
        clone.SetName(std::to_string(things.size()).c_str());
        things.push_back(&clone);
        images.push_back(Image(images[original]));
        if (auto* renderer = clone.GetComponent<CanvasRenderer>())
            Give(images.back(), *renderer);
        if (auto* canvas = clone.GetComponent<Canvas>(); canvas && canvas->GetOverrideSorting())
            canvas->SetSortingOrder(int16_t(things.size() + 1)); // of equal ones, the last that came lies on top
        for (const Transform& child : clone.GetTransform()->GetChildren())
            NameClones(child.GetGameObject());
    }

    void Change(ToldStory& story);
    void ChangeAny(ToldStory& story);
    void ChangeCamera(ToldStory& story);
    void ChangeThing(ToldStory& story, int index, GameObject& thing);
    void ChangeGroup(ToldStory& story, int index, CanvasGroup& group);
    void ChangeCanvas(ToldStory& story, int index, Canvas& canvas);
    void ChangeImage(ToldStory& story, int index, CanvasRenderer& renderer);

    Picture Look()
    {
        RenderAll();
        return window.GetPicture();
    }
    void BuildAnew()
    {
        GameObject& clone = *CloneObject(*top);
        DestroyObjectHighLevel(std::exchange(top, &clone));
        for (Canvas* canvas : FindAllObjects<Canvas>())
            if (const auto scale = scales.find(size_t(atoi(canvas->GetName()))); scale != scales.end())
                canvas->SetScaleFactor(scale->second);
        for (CanvasRenderer* renderer : FindAllObjects<CanvasRenderer>())
            Give(images[size_t(atoi(renderer->GetName()))], *renderer);
    }
    /// Each image is drawn by itself from now on, since it has materials of its own.
    void SeparateImages()
    {
        for (CanvasRenderer* renderer : FindAllObjects<CanvasRenderer>())
            for (const auto list : {CanvasRenderer::kMaterials, CanvasRenderer::kPopMaterials})
            {
                if (renderer->GetMaterialCount(list) == 0)
                    continue;
                ownMaterials.push_back(CloneObject(*renderer->GetMaterial(0, list)));
                renderer->SetMaterial(ownMaterials.back(), 0, list);
            }
    }
    /// Relative and absolute, by images. Those on canvases that nobody draws keep what they had: they don't count.
    std::vector<std::pair<int32_t, int32_t>> GetDepths() const
    {
        std::vector<std::pair<int32_t, int32_t>> depths(things.size(), {-1, -1});
        for (size_t i = 0; i < things.size(); ++i)
        {
            const GameObject* const thing = things[i];
            const auto* renderer = thing ? thing->GetComponent<CanvasRenderer>() : nullptr;
            if (const Canvas* canvas = renderer ? renderer->GetCanvas() : nullptr;
                canvas && canvas->GetRootCanvas().IsAddedToManager())
                depths[i] = {renderer->GetRelativeDepth(), renderer->GetAbsoluteDepth()};
        }
        return depths;
    }
    std::string FindDifference()
    {
        MessageAnswer::s_Next = nullptr;
        const Picture seen = Look();
        const auto isSame = [&] { return seen.CountDifferences(Look()) == 0; };
        if (!isSame())
            return "the next frame looks different";
        RenderAll([] { RenderAsAPipeline(); });
        // On Metal, edges in the middle of a pixel fall to its other side there.
        if (GetGfxDeviceRendererType() != kGfxDeviceMetal && !seen.LooksLike(window.GetPicture()))
            return "a pipeline shows something else";
        const auto depths = GetDepths();
        top->SetActive(false);
        RenderAll();
        top->SetActive(true);
        if (!isSame())
            return "it looks different after it was off and on";
        if (GetDepths() != depths)
            return "the depths of images are others after it was off and on";
        BuildAnew();
        if (!isSame())
            return "it looks different when put together anew";
        SeparateImages();
        return isSame() ? "" : "it looks different when each image is drawn by itself";
    }

    Camera* camera = Make("camera", {"Transform", "Camera"}).GetComponent<Camera>();
    GameObject* top = nullptr;
    std::vector<PPtr<GameObject>> things; // named by their place
    std::vector<Image> images;
    std::map<size_t, float> scales; // of canvases, by their place. They aren't stored.
    PPtr<Texture2D> textures[4];    // the last one is stored
    PPtr<Material> materials[kMaterialCount] = {Canvas::GetDefaultMaterial(), MakeMaterial(kOther), MakeMaterial(kMask),
                                                MakeMaterial(kMasked), MakeMaterial(kMaskEnd)};
    std::vector<Material*> ownMaterials;
};

void CanvasStoriesTest::ChangeThing(ToldStory& story, int index, GameObject& thing)
{
    Transform& transform = *thing.GetTransform();
    Canvas* const canvas = thing.GetComponent<Canvas>();
    const bool isRoot = transform.GetParent() == top->GetTransform();
    switch (story.Pick(13))
    {
    case 9:
    {
        const int value = story.Pick(6);
        if (isRoot)
            return;
        story.Tell("the rectangle of %d changes: %d", index, value);
        const PPtr<RectTransform> rectangle = thing.GetComponent<RectTransform>(); // scripts may destroy it
        const auto set = [&](bool (RectTransform::*set)(const Vector2f&), const Vector2f& to)
        {
            if (RectTransform* const found = rectangle)
                (found->*set)(to);
        };
        set(&RectTransform::SetAnchorMin, value % 3 == 0 ? Vector2f(0, 0) : Vector2f(0.5F, 0.5F));
        set(&RectTransform::SetAnchorMax, value % 3 == 1 ? Vector2f(0.5F, 0.5F) : Vector2f(1, 1));
        set(&RectTransform::SetPivot, {float(value % 2), 0.5F});
        return set(&RectTransform::SetSizeDelta, kSizes[size_t(value) % std::size(kSizes)]);
    }
    case 10:
        if (isRoot)
            return;
        story.Tell("%d is turned", index);
        return transform.SetLocalEulerAngles({0, 0, 30});
    case 11:
        story.Tell("%d is in the other layer, or back", index);
        return thing.SetLayer(thing.GetLayer() == 0 ? kOtherLayer : 0);
    case 12:
        if (isRoot || things.size() > 20)
            return;
        story.Tell("%d is cloned: from %d on", index, int(things.size()));
        return AddClone(thing);
    case 0:
    case 1:
    {
        const int parent = story.Pick(int(things.size()));
        GameObject* const found = things[size_t(parent)];
        if (!found || isRoot || found->GetTransform()->IsChildOf(transform))
            return;
        story.Tell("%d moves to %d", index, parent);
        transform.SetParent(found->GetTransform(), Transform::kKeepLocalPose);
        return;
    }
    case 2:
    {
        const int place = story.Pick(3);
        story.Tell("%d becomes child %d", index, place);
        return transform.SetSiblingIndex(place);
    }
    case 3:
        story.Tell("%d is active: %d", index, !thing.IsSelfActive());
        return thing.SetActive(!thing.IsSelfActive());
    case 4:
    {
        const Vector2f place(float(story.Pick(10)) * 12 - 50, float(story.Pick(10)) * 6 - 25);
        story.Tell("%d goes to %g, %g", index, place.x, place.y);
        if (!isRoot || canvas->GetRenderMode() == Canvas::kWorldSpace)
            transform.SetLocalPosition({place.x, place.y, story.Pick(8) == 0 ? 1.0F : 0.0F});
        return;
    }
    case 5:
        if (isRoot)
            return;
        story.Tell("%d is destroyed", index);
        return DestroyObjectImmediate(&thing);
    case 6:
        if (isRoot)
            return;
        story.Tell("%d is scaled", index);
        return transform.SetLocalScale({story.Pick({-1.0F, 0.5F, 0.0F, 1.0F}), 1, 1});
    default:
        if (auto* group = thing.GetComponent<CanvasGroup>())
            return ChangeGroup(story, index, *group);
        if (canvas)
            return ChangeCanvas(story, index, *canvas);
        const bool isGroup = story.Toss();
        story.Tell("%d becomes a %s", index, isGroup ? "group" : "canvas");
        AddComponentByName(thing, isGroup ? "CanvasGroup" : "Canvas");
    }
}

void CanvasStoriesTest::ChangeGroup(ToldStory& story, int index, CanvasGroup& group)
{
    const int value = story.Pick(3);
    switch (story.Pick(4))
    {
    case 0:
        story.Tell("the group of %d is off or on", index);
        return group.SetEnabled(!group.GetEnabled());
    case 1:
        story.Tell("the group of %d leaves those above it, or joins them", index);
        return group.SetIgnoreParentGroups(!group.GetIgnoreParentGroups());
    default:
        story.Tell("the group of %d fades: %d", index, value);
        return group.SetAlpha(0.5F * float(value));
    }
}

void CanvasStoriesTest::ChangeCanvas(ToldStory& story, int index, Canvas& canvas)
{
    const bool isRoot = canvas.GetTransform().GetParent() == top->GetTransform();
    const int value = story.Pick(3);
    const auto tell = [&](const char* what) { story.Tell("%s of canvas %d: %d", what, index, value); };
    switch (story.Pick(10))
    {
    case 8:
        tell("distance");
        return canvas.SetPlaneDistance(50 + 50 * float(value));
    case 9:
        tell("own pixels");
        return canvas.SetOverridePixelPerfect(!canvas.GetOverridePixelPerfect());
    case 0:
        tell("switch");
        return canvas.SetEnabled(!canvas.GetEnabled());
    case 1:
        if (!isRoot)
        {
            tell("end");
            return DestroyObjectImmediate(&canvas);
        }
        tell("mode");
        canvas.SetWorldCamera(camera);
        return canvas.SetRenderMode(Canvas::RenderMode(value));
    case 2:
        tell("whole pixels");
        return canvas.SetPixelPerfect(!canvas.GetPixelPerfect());
    case 3:
        tell("scale");
        scales[size_t(index)] = 0.5F + 0.5F * float(value);
        return canvas.SetScaleFactor(scales[size_t(index)]);
    case 4:
        tell("sorting grid");
        return canvas.SetNormalizedSortingGridSize(0.1F + 0.3F * float(value));
    case 5:
        tell("shader channels");
        return canvas.SetAdditionalShaderChannels(value * Canvas::kTexCoord1);
    default:
        tell("own order");
        canvas.SetOverrideSorting(!canvas.GetOverrideSorting());
        if (canvas.GetOverrideSorting())
            canvas.SetSortingOrder(int16_t(value ? index + 2 : -index));
    }
}

void CanvasStoriesTest::ChangeImage(ToldStory& story, int index, CanvasRenderer& renderer)
{
    Image& image = images[size_t(index)];
    const int value = story.Pick(3), kind = story.Pick(13);
    static constexpr const char* kKinds[] = {"size",
                                             "colour",
                                             "texture",
                                             "clipping",
                                             "softness",
                                             "material",
                                             "culling",
                                             "second draw",
                                             "mesh, asked for,",
                                             "alpha texture",
                                             "materials, gone or back,",
                                             "culling when transparent",
                                             "renderer, made anew,"};
    story.Tell("%s of %d: %d", kKinds[kind], index, value);
    switch (kind)
    {
    case 0:
        image.size = kSizes[value];
        return Give(image, renderer);
    case 1:
        image.color = ColorRGBAf(float(value) / 2, 1, 0.2F, float(story.Pick(3)) / 2);
        return renderer.SetColor(image.color);
    case 2:
        image.texture = story.Toss() ? 3 : value;
        return renderer.SetTexture(textures[image.texture]);
    case 3:
        image.clip = story.Toss() ? value : -1;
        return image.clip < 0 ? renderer.DisableRectClipping() : renderer.EnableRectClipping(kClips[value]);
    case 4:
        image.isSoft = !image.isSoft;
        return renderer.SetClippingSoftness(image.isSoft ? Vector2f(8, 4) : Vector2f(0, 0));
    case 5:
        image.material = story.Pick(kMaskEnd);
        return Give(image, renderer);
    case 6:
        image.isCulled = !image.isCulled;
        return renderer.SetCull(image.isCulled);
    case 7:
        image.comesTwice = !image.comesTwice;
        return Give(image, renderer);
    case 9:
        image.hasPlainAlpha = !image.hasPlainAlpha;
        return renderer.SetAlphaTexture(image.hasPlainAlpha ? (Texture2D*)textures[3] : nullptr);
    case 10:
        image.hasMaterials = !image.hasMaterials;
        renderer.Clear();
        return Give(image, renderer);
    case 11:
        return renderer.SetCullTransparentMesh(!renderer.GetCullTransparentMesh());
    case 12:
    {
        GameObject& thing = renderer.GetGameObject();
        DestroyObjectImmediate(&renderer);
        if (!thing.GetComponent<CanvasRenderer>()) // it may be refused
            AddComponentByName(thing, "CanvasRenderer");
        return Give(image, *thing.GetComponent<CanvasRenderer>());
    }
    default:
        renderer.GetMesh();
        renderer.HasMoved();
    }
}

void CanvasStoriesTest::ChangeCamera(ToldStory& story)
{
    const int value = story.Pick(3), kind = story.Pick(4);
    story.Tell("%s of the camera: %d", std::array{"place", "size", "part of the window", "layers"}[kind], value);
    if (kind == 0)
        camera->GetTransform().SetPosition({90 + 10 * float(value), 50, -150});
    else if (kind == 1)
        camera->SetOrthographicSize(40 + 10 * float(value));
    else if (kind == 2)
        camera->SetNormalizedViewportRect({0, 0, 1, 0.5F + 0.25F * float(value)});
    else
        camera->SetCullingMask(value == 0 ? ~(1U << kOtherLayer) : ~0U);
}

void CanvasStoriesTest::Change(ToldStory& story)
{
    if (story.Pick(4) == 0)
        MessageAnswer::s_Next = [&]
        {
            const int index = story.Pick(int(things.size()));
            story.Tell("a script hears of it, and at once");
            if (GameObject* const thing = things[size_t(index)])
                ChangeThing(story, index, *thing);
        };
    const int index = story.Pick(int(things.size()));
    const PPtr<GameObject> thing = things[size_t(index)]; // scripts may destroy it
    if (!thing || !thing->IsSelfActive() || story.Pick(6) > 0)
        return ChangeAny(story);
    story.Tell("%d is off for a frame, in which", index);
    thing->SetActive(false);
    RenderAll();
    ChangeAny(story);
    if (thing)
        thing->SetActive(true);
}

void CanvasStoriesTest::ChangeAny(ToldStory& story)
{
    constexpr size_t kMostThings = 14;
    constexpr int kCrowd = 200; // so many that batching keeps those that don't change
    const int index = story.Pick(int(things.size())), kind = story.Pick(10);
    if (kind == 9)
        return ChangeCamera(story);
    GameObject* const thing = things[size_t(index)];
    if (kind == 0)
    {
        const auto look = [this, isSmall = story.Pick(3) == 0]
        {
            if (isSmall)
                screen.SetSize(120, 80, kWindowed);
            RenderAll();
            screen.SetSize(200, 100, kWindowed);
        };
        SeeFrame(story, look, [&] { ChangeAny(story); });
    }
    else if (kind == 8)
    {
        const int texture = 1 + story.Pick(3);
        if (texture == 3)
        {
            story.Tell("the stored texture is unloaded");
            return UnloadAsset(textures[3]);
        }
        story.Tell("texture %d is destroyed, and another takes its place", texture);
        ReplaceTexture(texture);
    }
    else if (!thing)
        return;
    else if (kind < 3 && things.size() < kCrowd && story.Pick(40) == 0)
    {
        story.Tell("%d to %d come, to %d", int(things.size()), int(things.size()) + kCrowd - 1, index);
        for (int i = 0; i < kCrowd; ++i)
            AddThing({"RectTransform", "CanvasRenderer"}, *thing);
    }
    else if (kind < 3 && things.size() % kCrowd < kMostThings)
    {
        story.Tell("%d comes, to %d", int(things.size()), index);
        AddThing({"RectTransform", "CanvasRenderer"}, *thing);
    }
    else if (auto* renderer = kind < 5 ? thing->GetComponent<CanvasRenderer>() : nullptr)
        ChangeImage(story, index, *renderer);
    else
        ChangeThing(story, index, *thing);
}

TEST_F(CanvasStoriesTest, LookAsIfBuiltAnew)
{
    TellStoriesOf(*this, {.count = 150, .length = 40});
}

TEST_F(CanvasStoriesTest, WhoIsSortedByItselfWhileItGoesIsGone)
{
    Canvas& menu = MakeCanvas("menu");
    Canvas& popup = MakeCanvas("popup", &menu);
    AddComponentByName(popup.GetGameObject(), "LayoutListener");
    MessageAnswer::s_Next = [&] { popup.SetOverrideSorting(true); };
    popup.SetEnabled(false);
    GetCanvasManager()->ForEachCanvas([&](const Canvas& canvas) { EXPECT_EQ(&canvas, &menu); });
}

TEST_F(CanvasStoriesTest, WhoMovesOrComesBackWhileItGoesIsWhereItSays)
{
    Canvas& menu = MakeCanvas("menu");
    Canvas& shop = MakeCanvas("shop");
    Canvas& popup = MakeCanvas("popup", &menu);
    AddComponentByName(popup.GetGameObject(), "LayoutListener");
    MessageAnswer::s_Next = [&] { popup.GetTransform().SetParent(&shop.GetTransform()); };
    popup.SetEnabled(false);
    EXPECT_TRUE(shop.GetNestedCanvases().empty());

    popup.SetEnabled(true);
    MessageAnswer::s_Next = [&] { popup.SetEnabled(true); };
    popup.SetEnabled(false);
    popup.GetTransform().SetParent(&menu.GetTransform());
    EXPECT_EQ(popup.GetParentCanvas(), &menu);
}
} // namespace
