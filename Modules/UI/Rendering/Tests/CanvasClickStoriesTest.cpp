#include "Modules/UI/RectTransformUtility.h"
#include "Modules/UI/Tests/CanvasScene.h"
#include "Tests/Support/ToldStory.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <tuple>

namespace
{
constexpr Vector2f kSizes[] = {{60, 30}, {30, 60}, {100, 12}, {200, 100}};
constexpr Rectf kWholeScreen(0, 0, 1, 1);
constexpr Rectf kViewports[] = {kWholeScreen, {0, 0, 0.5F, 1}, {0.25F, 0.4F, 0.7F, 0.5F}};

/// Buttons on canvases, and canvases on buttons, change their places, order and sizes. The one that is seen under the
/// mouse is the one that scripts find there.
struct CanvasClickStoriesTest : testing::Test, CanvasScene
{
    static constexpr int kRootCount = 3;

    CanvasClickStoriesTest()
    {
        camera->GetTransform().SetPosition({100, 50, -150});
        camera->SetClearFlags(kCameraClearSolidColor);
        camera->SetBackgroundColor({0, 0, 0, 1});
    }

    void Begin()
    {
        for (int i = 0; i < kRootCount; ++i)
        {
            Canvas& canvas = MakeCanvas("canvas");
            canvas.SetRenderMode(Canvas::kScreenSpaceOverlay);
            things.push_back(&canvas.GetGameObject());
            for (int button = 0; button < 3; ++button)
            {
                AddButton(canvas.GetGameObject());
                things.back()->GetTransform()->SetLocalPosition({40 * float(button) - 50, 15 * float(i) - 20, 0});
            }
        }
    }
    void End()
    {
        for (size_t i = 0; i < things.size(); ++i)
            if (GameObject* thing = things[i]; thing && !thing->GetTransform()->GetParent())
                DestroyObjectHighLevel(thing);
        things.clear();
        camera->SetNormalizedViewportRect(kWholeScreen);
        camera->SetOrthographic(false);
    }
    /// Adds a button whose colour is its number.
    void AddButton(GameObject& parent)
    {
        const std::string number = std::to_string(things.size());
        GameObject& button = Make(number.c_str(), {"RectTransform", "CanvasRenderer"}, parent.GetTransform());
        things.push_back(&button);
        Resize(button, kSizes[things.size() % 3]);
    }
    static void Resize(GameObject& button, const Vector2f& size)
    {
        const auto number = float(atoi(button.GetName()));
        button.GetComponent<RectTransform>()->SetSizeDelta(size);
        Paint(*button.GetComponent<CanvasRenderer>(), size, {number * 10 / 255, 1, 0, 1});
    }

    void Change(ToldStory& story);

    /// Finds the button at a point as scripts do: by the order of the canvases, and then by the depth of the elements
    /// on them. Returns -1 when there is none.
    int FindButtonAt(const Vector2f& point) const
    {
        using Rank = std::tuple<bool, int, int, int>;
        std::pair<Rank, int> best{Rank(false, INT_MIN, 0, 0), -1};
        for (size_t i = 0; i < things.size(); ++i)
        {
            const GameObject* const thing = things[i];
            auto* renderer = thing ? thing->GetComponent<CanvasRenderer>() : nullptr;
            const Canvas* const canvas = renderer ? renderer->GetCanvas() : nullptr;
            if (!canvas || !thing->IsActive() || renderer->GetAbsoluteDepth() < 0)
                continue;
            const bool isOverlay = canvas->GetRenderMode() == Canvas::kScreenSpaceOverlay;
            if (!isOverlay && !camera->GetPixelRect().Contains(point.x, point.y))
                continue;
            if (!RectTransformUtility::PointInRectangle(point, thing->GetComponent<RectTransform>(),
                                                        isOverlay ? nullptr : camera, {0, 0, 0, 0}))
                continue;
            const Rank rank(isOverlay, canvas->GetSortingOrder(),
                            isOverlay ? int(canvas->GetSortingRoot().GetRenderOrder())
                                      : -int(canvas->GetRootCanvas().GetTransform().GetPosition().z),
                            renderer->GetAbsoluteDepth());
            best = std::max(best, {rank, int(i)});
        }
        return best.second;
    }
    std::string FindDifference()
    {
        RenderAll();
        const Picture seen = window.GetPicture();
        const auto getSeen = [&](int x, int y)
        {
            const uint8_t* const pixel = &seen.rows[size_t((seen.height - 1 - y) * seen.width + x) * 4];
            return pixel[1] == 0 ? -1 : pixel[0] / 10;
        };
        for (int y = 3; y < 97; y += 7)
            for (int x = 3; x < 197; x += 7)
            {
                const int button = getSeen(x, y);
                const bool isAtEdge = getSeen(x - 1, y - 1) != button || getSeen(x + 1, y + 1) != button ||
                                      getSeen(x + 1, y - 1) != button || getSeen(x - 1, y + 1) != button;
                const int found = FindButtonAt(Vector2f(float(x) + 0.5F, float(y) + 0.5F));
                if (!isAtEdge && found != button)
                    return "at " + std::to_string(x) + ", " + std::to_string(y) + " is " + std::to_string(button) +
                           ", but " + std::to_string(found) + " is found";
            }
        return "";
    }

    Camera* camera = Make("camera", {"Transform", "Camera"}).GetComponent<Camera>();
    std::vector<PPtr<GameObject>> things;
};

void CanvasClickStoriesTest::Change(ToldStory& story)
{
    constexpr size_t kMostThings = 20;
    const int index = story.Pick(int(things.size()));
    GameObject* const thing = things[size_t(index)];
    if (!thing)
        return;
    Transform& transform = *thing->GetTransform();
    Canvas* const canvas = thing->GetComponent<Canvas>();
    const bool isRoot = !transform.GetParent();
    switch (story.Pick(11))
    {
    case 0:
        story.Tell("a frame is seen");
        return RenderAll();
    case 1:
        if (things.size() == kMostThings)
            return;
        story.Tell("%d comes, to %d", int(things.size()), index);
        return AddButton(*thing);
    case 2:
    {
        const int parent = story.Pick(int(things.size()));
        GameObject* const found = things[size_t(parent)];
        if (isRoot || !found || found->GetTransform()->IsChildOf(transform))
            return;
        story.Tell("%d moves to %d", index, parent);
        transform.SetParent(found->GetTransform(), Transform::kKeepLocalPose);
        return;
    }
    case 3:
        story.Tell("%d becomes the first", index);
        return transform.SetSiblingIndex(0);
    case 4:
        story.Tell("%d is active: %d", index, !thing->IsSelfActive());
        return thing->SetActive(!thing->IsSelfActive());
    case 5:
    {
        const Vector2f place(float(story.Pick(10)) * 12 - 50, float(story.Pick(10)) * 6 - 25);
        if (isRoot)
            return;
        story.Tell("%d goes to %g, %g", index, place.x, place.y);
        return transform.SetLocalPosition({place.x, place.y, 0});
    }
    case 6:
    {
        const Vector2f size = story.Pick(kSizes);
        if (isRoot)
            return;
        story.Tell("%d has %g by %g", index, size.x, size.y);
        return Resize(*thing, size);
    }
    case 7:
        if (isRoot)
            return;
        story.Tell("%d is turned and scaled", index);
        transform.SetLocalEulerAngles({0, 0, float(story.Pick(4)) * 30});
        return transform.SetLocalScale({story.Toss() ? 1.3F : 0.5F, 1, 1});
    case 8:
    {
        const Rectf viewport = story.Pick(kViewports);
        const bool isOrthographic = story.Toss();
        story.Tell("the camera fills %g by %g, orthographic %d", viewport.width, viewport.height, isOrthographic);
        camera->SetNormalizedViewportRect(viewport);
        camera->SetOrthographicSize(70);
        return camera->SetOrthographic(isOrthographic);
    }
    default:
        if (!canvas)
        {
            story.Tell("%d becomes a canvas", index);
            AddComponentByName(*thing, "Canvas");
            return;
        }
        const int change = story.Pick(4);
        const int order = story.Toss() ? index + 1 : -index - 1; // else the camera decides
        if (change == 0 && isRoot)
        {
            const int mode = story.Pick(3);
            story.Tell("the mode of %d: %d", index, mode);
            canvas->SetWorldCamera(camera);
            canvas->SetPlaneDistance(100 + float(index)); // else two may lie in each other
            canvas->SetRenderMode(Canvas::RenderMode(mode));
            if (mode == Canvas::kWorldSpace)
            {
                transform.SetPosition({100, 50, float(index) * 30});
                transform.SetRotation(Quaternionf::kIdentity);
                transform.SetLocalScale({1, 1, 1});
            }
            return;
        }
        if (change == 1 && isRoot)
        {
            story.Tell("all on %d is larger", index);
            return canvas->SetScaleFactor(canvas->GetScaleFactor() == 1 ? 1.5F : 1);
        }
        story.Tell("the order of %d: %d", index, order);
        canvas->SetOverrideSorting(change != 2);
        canvas->SetSortingOrder(int16_t(order));
    }
}

TEST_F(CanvasClickStoriesTest, ButtonsAreWithoutGaps)
{
    RectTransform& button = *Make("button", {"RectTransform"}).GetComponent<RectTransform>();
    button.SetPosition({100, 50, 0});
    button.SetSizeDelta({100, 50});
    int gaps = 0;
    for (int i = 1; i < 1000; ++i)
    {
        button.SetLocalEulerAngles({0, 0, float(i)});
        const Vector3f onDiagonal = button.TransformPoint({float(i) / 10 - 50, float(i) / 20 - 25, 0});
        const Vector3f point = camera->WorldToScreenPoint(onDiagonal, kStereoEyeMono);
        gaps += !RectTransformUtility::PointInRectangle({point.x, point.y}, &button, camera, {0, 0, 0, 0});
    }
    EXPECT_EQ(gaps, 0);
}

TEST_F(CanvasClickStoriesTest, ScriptsFindWhatIsSeen)
{
    TellStoriesOf(*this, {.count = 100, .length = 40});
}
} // namespace
