/*
 * Checks how canvases nest, sort, fit the screen and hold on to what they show, and how groups,
 * renderers and pixel adjustment behave on them. The tests build their objects with the helpers of
 * the scene and read the results back directly, without rendering a frame. Two components made for
 * these tests listen to canvas messages: one destroys its own object on hearing them, the other
 * notes the alpha that it finds at that moment. They show what state the engine is in while it
 * sends a message, which a check made afterwards could not.
 */
#include "GameData/Texture.h"
#include "Modules/UI/RectTransformUtility.h"
#include "Modules/UI/Tests/CanvasScene.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/UsedAssets.h"

#include <gmock/gmock.h>

namespace
{
/// Destroys its game object as soon as it hears of the canvas.
class Spoilsport : public Component
{
    DECLARE_NATIVE_CLASS(Spoilsport, Component, 5402)
    DECLARE_OBJECT_TRANSFER()

public:
    using Component::Component;

    static void InitializeClass()
    {
        // Both messages lead to the same handler, so the first to arrive is enough to set off the
        // destruction.
        for (const MessageIdentifier* message : {&kOnRectTransformDimensionsChange, &kOnCanvasGroupChanged})
            GetMessageHandler().Register<Spoilsport, &Spoilsport::Hear>(*message);
    }
    // Where destruction at once is allowed, this component goes with its object, so the call must
    // stay the last thing done here. While a component is being added, the engine refuses it and
    // logs a message instead.
    void Hear() { DestroyObjectImmediate(GetGameObjectPtr()); }
};
template <class TransferFunction>
void Spoilsport::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(Spoilsport)
REGISTER_NATIVE_CLASS(Spoilsport, "Test", {.initialize = &Spoilsport::InitializeClass})

/// Asks the groups as soon as it hears that they have changed, as buttons do.
class GroupListener : public Component
{
    DECLARE_NATIVE_CLASS(GroupListener, Component, 5403)
    DECLARE_OBJECT_TRANSFER()

public:
    using Component::Component;

    static void InitializeClass()
    {
        GetMessageHandler().Register<GroupListener, &GroupListener::Hear>(kOnCanvasGroupChanged);
    }
    void Hear()
    {
        bool isCut = false;
        // The answer is stored during the message, so a test can later tell whether a group still
        // counted at that time.
        alpha = CanvasGroup::GetAlphaAbove(GetTransform(), nullptr, isCut);
    }

    float alpha = 1;
};
template <class TransferFunction>
void GroupListener::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(GroupListener)
REGISTER_NATIVE_CLASS(GroupListener, "Test", {.initialize = &GroupListener::InitializeClass})

struct CanvasTest : testing::Test, CanvasScene
{
    // Joins the names of the canvases in the order in which the manager visits them. Nested
    // canvases are left out unless they sort on their own, so "rl" means that r comes first and l
    // has a place beside it.
    static core::string GetOrder()
    {
        core::string names;
        GetCanvasManager()->ForEachCanvas([&](const Canvas& canvas) { names += canvas.GetName(); });
        return names;
    }
};
} // namespace

TEST_F(CanvasTest, StandsInItsParentOrInTheOrderOfAll)
{
    Canvas& root = MakeCanvas("r");
    Canvas& inner = MakeCanvas("i", &root);
    Canvas& leaf = MakeCanvas("l", &inner);
    EXPECT_EQ(&leaf.GetRootCanvas(), &root);
    EXPECT_EQ(GetOrder(), "r");
    EXPECT_EQ(leaf.GetRenderOrder(), 1U);

    // The leaf reports the scale of its root: the 3 set on it does not show, and the root's 0 is
    // raised to 0.0001. The reference pixels set on the leaf are read back from the root.
    leaf.SetScaleFactor(3);
    root.SetScaleFactor(0);
    leaf.SetReferencePixelsPerUnit(50);
    EXPECT_EQ(leaf.GetScaleFactor(), 0.0001F);
    EXPECT_EQ(root.GetReferencePixelsPerUnit(), 50);

    leaf.SetSortingOrder(5); // not its own yet
    // With its own sorting the leaf leaves the list of the canvas above and joins that of the
    // manager. The 5 set before that was dropped, so its order is still 0.
    leaf.SetOverrideSorting(true);
    EXPECT_EQ(leaf.GetSortingOrder(), 0);
    EXPECT_TRUE(inner.GetNestedCanvases().empty());
    EXPECT_EQ(GetOrder(), "rl");
    leaf.SetOverrideSorting(false);
    EXPECT_EQ(GetOrder(), "r");

    // Overlays by their order, which only sorting roots have
    Canvas& front = MakeCanvas("f");
    for (Canvas* canvas : {&front, &root})
        canvas->SetRenderMode(Canvas::kScreenSpaceOverlay);
    // Lower orders come first, and so lie further back: 2 for f stands before 3 for r.
    front.SetSortingOrder(2);
    root.SetSortingOrder(3);
    EXPECT_EQ(GetOrder(), "fr");
    // The order has 16 bits with a sign, so 40000 wraps to 40000 - 65536 = -25536, and r moves to
    // the front of the list.
    root.SetSortingOrder(int16_t(40000));
    EXPECT_EQ(GetOrder(), "rf");

    // A canvas that goes leaves those below it to the next one above.
    DestroyObjectImmediate(&inner);
    EXPECT_EQ(leaf.GetParentCanvas(), &root);
    // The object of the destroyed canvas is still there, with the leaf below it. Detaching it from
    // the root leaves the leaf with no canvas above, so it becomes a root itself and joins the
    // list.
    root.GetTransform().DetachChildren();
    EXPECT_EQ(leaf.GetParentCanvas(), nullptr);
    EXPECT_EQ(GetOrder(), "rfl");
    front.SetEnabled(false);
    EXPECT_EQ(GetOrder(), "rl");
}

TEST_F(CanvasTest, OfEqualOrderTheLastOneShownLiesOnTop)
{
    for (const char* name : {"a", "b", "c"})
        MakeCanvas(name).SetRenderMode(Canvas::kScreenSpaceOverlay);
    Canvas& other = MakeCanvas("o");
    EXPECT_EQ(GetOrder(), "abco");
    other.SetRenderMode(Canvas::kScreenSpaceOverlay); // has all sorted
    EXPECT_EQ(GetOrder(), "abco");
    other.SetSortingOrder(-1);
    EXPECT_EQ(GetOrder(), "oabc");
    // A stable sort by order alone would leave o in front, where -1 had put it. Among equals it
    // has to go back behind those shown before it.
    other.SetSortingOrder(0);
    EXPECT_EQ(GetOrder(), "abco");
}

TEST_F(CanvasTest, KeepsWhatItShowsInMemory)
{
    Texture2D& picture = MakeTexture({.name = "picture", .width = 1, .height = 1, .pixels = "RGBA"});
    // A copy has an instance ID of its own, so finding it proves that the renderer reports the
    // material set here and not the default one from the helper.
    Material& glass = *Material::CreateMaterialCopy(*Canvas::GetDefaultMaterial(), 0);
    CanvasRenderer& image = MakeImage(MakeCanvas("c"), {0, 0}, {10, 10}, ColorRGBAf(1, 1, 1, 1), &picture);
    image.SetMaterial(&glass, 0);
    EXPECT_THAT(FindUsedAssets(image), testing::IsSupersetOf({picture.GetInstanceID(), glass.GetInstanceID()}));
}

TEST_F(CanvasTest, NobodyJoinsACanvasThatGoes)
{
    Canvas& canvas = MakeCanvas("canvas");
    CanvasRenderer& image = MakeImage(canvas, {0, 0}, {10, 10}, ColorRGBAf(1, 1, 1, 1));
    EXPECT_EQ(image.GetCanvas(), &canvas);
    GameObject& other = Make("other", {"RectTransform"}, &canvas);
    // Called by hand, this holds the canvas in the middle of its destruction: it still exists, but
    // must no longer be found. The image moves to another child of the same canvas, so a plain
    // search upwards would come upon it again.
    canvas.WillDestroyComponent(); // scripts hear of it, and may move things
    image.GetTransform().SetParent(other.GetTransform());
    EXPECT_EQ(image.GetCanvas(), nullptr);
    DestroyObjectImmediate(&canvas);
    // A renderer that still pointed to its canvas would reach into a destroyed object here.
    image.SetColor(ColorRGBAf(1, 0, 0, 1));
}

TEST_F(CanvasTest, FitsTheScreenOrItsCamera)
{
    Canvas& canvas = MakeCanvas("canvas");
    RectTransform& rect = *canvas.GetRectTransform();
    canvas.SetRenderMode(Canvas::kScreenSpaceCamera); // without a camera an overlay
    EXPECT_EQ(canvas.GetRenderMode(), Canvas::kScreenSpaceOverlay);
    canvas.SetScaleFactor(2);
    // The window of 200 by 100 pixels divided by the scale of 2 gives 100 by 50 units. The
    // position is the middle of the window in pixels, and the pixel rectangle below is not
    // divided.
    EXPECT_EQ(rect.GetSizeDelta(), Vector2f(100, 50));
    EXPECT_EQ(rect.GetPosition(), Vector3f(100, 50, 0));
    EXPECT_EQ(rect.GetWorldScaleLossy(), Vector3f(2, 2, 2));
    EXPECT_EQ(canvas.GetPixelRect(), Rectf(0, 0, 200, 100));

    Camera& camera = *Make("camera", {"Transform", "Camera"}).GetComponent<Camera>();
    camera.GetTransform().SetPosition(Vector3f(1, 2, 3));
    camera.SetOrthographic(true);
    camera.SetOrthographicSize(5);
    canvas.SetPlaneDistance(10);
    canvas.SetWorldCamera(&camera);
    EXPECT_EQ(canvas.GetRenderMode(), Canvas::kScreenSpaceCamera);
    // The camera at z = 3 looks along z, so a plane distance of 10 puts the canvas at 13. An
    // orthographic size of 5 is half the height: 10 units for 100 pixels make 0.1 a pixel, times
    // the scale factor of 2 is 0.2.
    EXPECT_EQ(rect.GetPosition(), Vector3f(1, 2, 13));
    EXPECT_NEAR(rect.GetLocalScale().x, 0.2F, 1e-5F); // a pixel is 0.1
    EXPECT_NEAR(canvas.GetRenderingDisplaySize().x, 200, 1e-3F);
    DestroyObjectImmediate(&camera);
    EXPECT_EQ(canvas.GetRenderMode(), Canvas::kScreenSpaceOverlay);
}

TEST_F(CanvasTest, ThingsStayInPlaceOnACanvasThatMoves)
{
    Canvas& canvas = MakeCanvas("canvas");
    canvas.SetRenderMode(Canvas::kWorldSpace);
    const auto& image = *Make("image", {"RectTransform", "CanvasRenderer"}, &canvas).GetComponent<CanvasRenderer>();
    image.GetTransform().SetLocalPosition(Vector3f(0.1F, 0.2F, 0));
    const Matrix4x4f place = image.GetToCanvas();
    // These numbers have no exact form as floats. A matrix taken by way of world space would pick
    // up rounding errors from them, so it has to follow from the poses below the canvas alone.
    canvas.GetRectTransform()->SetPosition(Vector3f(1000.1F, -70.7F, 0.3F));
    EXPECT_EQ(image.GetToCanvas(), place); // to the last bit: or else all is batched anew
    image.GetTransform().SetLocalPosition(Vector3f(0.1F, 0.3F, 0));
    EXPECT_NE(image.GetToCanvas(), place);
}

TEST_F(CanvasTest, RenderersKeepWhatScriptsGiveThem)
{
    CanvasRenderer& renderer = *Make("image", {"RectTransform", "CanvasRenderer"}).GetComponent<CanvasRenderer>();
    // A renderer that is on no canvas has depth -1.
    EXPECT_EQ(renderer.GetAbsoluteDepth(), -1);
    renderer.SetMaterial(nullptr, 0);
    EXPECT_NE(log.TakeText().find("Failed setting material. Index is out of bounds."), std::string::npos);

    Mesh* mesh = Mesh::Create();
    const Vector3f corners[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}};
    mesh->SetVertices(corners, 3);
    renderer.SetMesh(mesh);
    Mesh* own = renderer.GetMesh();
    // Asking twice must give the same mesh and not a new copy for each call.
    EXPECT_EQ(renderer.GetMesh(), own);
    EXPECT_EQ(own->GetVertexCount(), 3U);
    // The vertices have to be copied before the old mesh goes, or nothing would be left to copy.
    renderer.SetMesh(own); // which is destroyed by that
    EXPECT_EQ(renderer.GetMesh()->GetVertexCount(), 3U);
    renderer.SetMesh(nullptr);
    EXPECT_EQ(renderer.GetMesh(), nullptr);

    // Groups, up to one that ignores those above
    CanvasGroup& above = *Make("above", {"RectTransform", "CanvasGroup"}).GetComponent<CanvasGroup>();
    CanvasGroup& group = *Make("group", {"RectTransform", "CanvasGroup"}, &above).GetComponent<CanvasGroup>();
    renderer.GetTransform().SetParent(group.GetGameObject().GetTransform());
    above.SetAlpha(0.5F);
    group.SetAlpha(0.5F);
    // The alphas of nested groups multiply: 0.5 * 0.5 = 0.25. Once the inner group ignores those
    // above, only its own 0.5 is left.
    EXPECT_EQ(renderer.GetInheritedAlpha(), 0.25F);
    group.SetIgnoreParentGroups(true);
    EXPECT_EQ(renderer.GetInheritedAlpha(), 0.5F);
    group.SetAlpha(-3);
    EXPECT_EQ(group.GetAlpha(), 0);
}

TEST_F(CanvasTest, GroupsNoLongerCountWhenTheirEndIsTold)
{
    CanvasGroup& group = *Make("group", {"RectTransform", "CanvasGroup"}).GetComponent<CanvasGroup>();
    const auto& listener = *Make("button", {"RectTransform", "GroupListener"}, &group).GetComponent<GroupListener>();
    group.SetAlpha(0.5F);
    EXPECT_EQ(listener.alpha, 0.5F);
    // Only the group component goes, and the listener below it stays. A group that still counted
    // while the message is sent would leave 0.5 in the listener.
    DestroyObjectHighLevel(&group);
    EXPECT_EQ(listener.alpha, 1);
}

TEST_F(CanvasTest, PointsAndPixels)
{
    Canvas& canvas = MakeCanvas("canvas");
    canvas.SetRenderMode(Canvas::kScreenSpaceOverlay);
    canvas.SetPixelPerfect(true);
    canvas.SetScaleFactor(2);
    RectTransform& element = *Make("element", {"RectTransform"}, &canvas).GetComponent<RectTransform>();
    element.SetPosition(Vector3f(100, 50, 0));
    element.SetLocalScale(Vector3f(1, 1, 1));
    element.SetSizeDelta(Vector2f(20, 10)); // 40 by 20 pixels
    const auto isUnder = [&](float x, float y, const Vector4f& offset = Vector4f(0, 0, 0, 0))
    { return RectTransformUtility::PointInRectangle(Vector2f(x, y), &element, nullptr, offset); };
    // Around (100, 50) the element covers x from 80 to 120 and y from 40 to 60, and its lower left
    // corner belongs to it. The offset counts in units of the element: 5 on the left are 10 pixels
    // and move that edge to 90, so 85 is outside and 95 inside.
    EXPECT_TRUE(isUnder(80, 40));
    EXPECT_FALSE(isUnder(79.9F, 40));
    EXPECT_FALSE(isUnder(85, 50, Vector4f(5, 0, 0, 0)));
    EXPECT_TRUE(isUnder(95, 50, Vector4f(5, 0, 0, 0)));

    // On the screen the point is at (100.6, 49.48), which rounds to (101, 49). That is one pixel
    // from the middle each way, or half a unit at scale 2. Without a canvas the point comes back
    // as it was.
    EXPECT_EQ(RectTransformUtility::PixelAdjustPoint(Vector2f(0.3F, -0.26F), &element, &canvas), Vector2f(0.5F, -0.5F));
    EXPECT_EQ(RectTransformUtility::PixelAdjustPoint(Vector2f(0.3F, -0.26F), &element, nullptr),
              Vector2f(0.3F, -0.26F));
    // The width is now 40.8 pixels, from 79.6 to 120.4. The edges round to 80 and 120, which is 20
    // units again.
    element.SetSizeDelta(Vector2f(20.4F, 10));
    // A depth of 0 flattens the matrix so that it has no inverse, and the adjustment must still
    // work.
    for (const float depth : {1, 0}) // scripts enlarge buttons by two numbers
    {
        element.SetLocalScale(Vector3f(1, 1, depth));
        EXPECT_EQ(RectTransformUtility::PixelAdjustRect(&element, &canvas), Rectf(-10, -5, 20, 10)) << depth;
    }
    element.SetLocalRotation(EulerToQuaternion({0, 0, 0.6F})); // a needle would be thicker or thinner
    EXPECT_EQ(RectTransformUtility::PixelAdjustRect(&element, &canvas), element.GetRect());
}

TEST_F(CanvasTest, PixelsAreThoseOfTheScreenAlsoOnAPanel)
{
    Canvas& canvas = MakeCanvas("canvas");
    canvas.SetRenderMode(Canvas::kScreenSpaceOverlay);
    Canvas& panel = MakeCanvas("panel", &canvas); // which alone is pixel-perfect
    panel.SetOverridePixelPerfect(true);
    panel.SetPixelPerfect(true);
    panel.GetTransform().SetPosition({33.4F, 20.7F, 0});
    // The point is at (38.4, 25.7) on the screen and has to land on (38, 26). Rounding within the
    // panel alone would keep (5, 5) and miss the panel's own fraction.
    const Vector2f corner = RectTransformUtility::PixelAdjustPoint({5, 5}, &panel.GetTransform(), &panel);
    const Vector3f place = panel.GetTransform().TransformPoint({corner.x, corner.y, 0});
    EXPECT_NEAR(place.x, 38, 0.001F);
    EXPECT_NEAR(place.y, 26, 0.001F);

    // Who stands on it hears when it follows the other canvas again.
    const PPtr<GameObject> listener = &Make("listener", {"RectTransform", "Spoilsport"}, &panel);
    EXPECT_TRUE(listener);
    panel.SetOverridePixelPerfect(false);
    EXPECT_FALSE(listener);
}

TEST_F(CanvasTest, NoGapIsLeftBetweenImagesInWholePixels)
{
    Canvas& canvas = MakeCanvas("canvas");
    canvas.SetRenderMode(Canvas::kScreenSpaceOverlay);
    canvas.SetPixelPerfect(true);
    canvas.SetScaleFactor(1.5F);
    GetCanvasManager()->UpdateCanvasesForRendering(false);
    RectTransform& row = *Make("row", {"RectTransform"}, &canvas).GetComponent<RectTransform>();
    row.SetPivot({0, 0});
    row.SetAnchorMin({0, 0});
    row.SetAnchorMax({0, 0});
    row.SetAnchoredPosition({3, 5});
    row.SetSizeDelta({301, 77});
    // The row begins at 3 * 1.5 = 4.5 pixels, which rounds up to 5. Each image is 15 pixels wide,
    // so all edges lie halfway between two pixels, where the smallest error could tip the rounding
    // either way.
    float end = 3 * 1.5F + 0.5F;
    for (int i = 0; i < 9; ++i)
    {
        RectTransform& image = *Make("image", {"RectTransform"}, &row).GetComponent<RectTransform>();
        image.SetAnchorMin({0, 0});
        image.SetAnchorMax({0, 1});
        image.SetSizeDelta({10, 0});
        image.SetAnchoredPosition({10 * float(i) + 5, 0});
        const Rectf rect = RectTransformUtility::PixelAdjustRect(&image, &canvas);
        EXPECT_NEAR(image.TransformPoint({rect.x, rect.y, 0}).x, end, 0.01F) << i;
        // The right edge of this image is where the next one has to begin.
        end = image.TransformPoint({rect.GetRight(), rect.y, 0}).x;
    }
}

TEST_F(CanvasTest, OutlivesTheCallbacksItMakes)
{
    for (const char* component : {"Canvas", "CanvasGroup"})
    {
        SCOPED_TRACE(component);
        GameObject& panel = Make("panel", {"RectTransform", "Spoilsport"});
        // Adding the component sends a message, and the listener tries to destroy the panel in the
        // middle of it. The attempt must be refused, and the caller must still get a component
        // that sits on the same panel.
        const Component* const added = AddComponentByName(panel, component);
        EXPECT_THAT(log.TakeText(), testing::HasSubstr("You must use Destroy instead."));
        ASSERT_TRUE(added);
        EXPECT_EQ(&added->GetGameObject(), &panel);
    }
}
