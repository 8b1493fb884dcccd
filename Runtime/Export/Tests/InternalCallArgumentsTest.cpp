#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/Vector3f.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

namespace
{
struct Handle
{
    int32_t id;
    ScriptingExceptionPtr CheckForScript() const { return id ? nullptr : CreateArgumentException("no handle"); }
};

Vector3f s_Anchor(1, 2, 3);
PPtr<GameObject> s_Target;
const Vector3f s_Hits[] = {{1, 0, 0}, {2, 0, 0}, {3, 0, 0}};

/// What the scripts of "Game.ArgumentCalls" call.
void BindTestCalls()
{
    BindProperty<[](GameObject& self) -> const Vector3f& { return s_Anchor; },
                 [](GameObject& self, const Vector3f& anchor) { s_Anchor = anchor; }>("Game.Engine", "anchor");
    BindProperty<[](GameObject& self) { return s_Target; },
                 [](GameObject& self, PPtr<GameObject> target) { s_Target = target; }>("Game.Engine", "target");
    BindProperty<&GameObject::GetLayer>("Game.Engine", "layer");

    BindInternalCall(
        "Game.Engine::Join",
        [](GameObject& self, Required<GameObject, "other"> other, Required<core::string, "text"> text,
           Required<std::span<const float>, "weights"> weights, Required<AnimationCurve, "curve"> curve,
           Held<AnimationCurve> spare, Required<GameObject> last)
        { return int32_t(text.size() + weights.size() + curve->GetKeyCount() + (spare ? spare->GetKeyCount() : 0)); });
    BindInternalCall("Game.Engine::GetCurve",
                     []
                     {
                         AnimationCurve curve;
                         curve.AddKey(Keyframe(1, 2));
                         return curve;
                     });
    BindInternalCall("Game.Engine::GetNumbers", [] { return dynamic_array<int32_t>{4, 5}; });
    BindInternalCall("Game.Engine::Use_Injected", [](const Handle& handle) { return handle.id; });
    BindProperty<[](const Handle& handle) { return handle.id; }>("Game.Engine", "id");
    BindInternalCall("Game.Engine::CountObjects",
                     [](std::span<const ScriptingObjectPtr> wrappers, ScriptingExceptionPtr* exception)
                     {
                         dynamic_array<GameObject*> objects(kMemTempAlloc);
                         return GetAllObjects(wrappers, objects, exception) ? int32_t(objects.size()) : 0;
                     });
    BindInternalCall("Game.Engine::IsNull_Injected", [](const Handle* handle) { return handle->id == 0; });

    BindInternalCall("Game.Engine::Find",
                     [](Results<Vector3f, "results"> results) { return results.Fill(std::span(s_Hits)); });
    BindInternalCall("Game.Engine::FindAll", [](int32_t count, ListResults<Vector3f, "results"> results)
                     { return results.Fill(std::span(s_Hits, size_t(count))); });
    BindInternalCall("Game.Engine::FindObjects",
                     [](GameObject& self, ListResults<GameObject, "results"> results) {
                         return results.Fill(dynamic_array<GameObject*>{&self, nullptr, s_Target});
                     });
}

struct InternalCallArgumentsTest : testing::Test, ScriptingSystem
{
    InternalCallArgumentsTest()
    {
        static const bool s_IsBound = (BindTestCalls(), true);
        EXPECT_TRUE(s_IsBound);
    }
};
} // namespace

TEST_F(InternalCallArgumentsTest, PropertiesOfAllKindsPassThrough)
{
    RunScript("Game.ArgumentCalls", "CheckProperties");
}

TEST_F(InternalCallArgumentsTest, TheFirstArgumentThatIsMissingIsNamed)
{
    RunScript("Game.ArgumentCalls", "CheckMissingArguments");
}

TEST_F(InternalCallArgumentsTest, ResultsGoIntoArraysAndLists)
{
    RunScript("Game.ArgumentCalls", "CheckResults");
}
