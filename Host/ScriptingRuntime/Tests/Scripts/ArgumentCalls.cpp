#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"

// Every kind of argument and result, through calls that exist for this alone: the test binds them.

using namespace QuarnEngine;

namespace
{

/// Returns the message of the call's exception: the missing parameter's name, or the class when it has none.
template <class F>
std::string GetMissing(F call)
{
    try
    {
        call();
    }
    catch (const Thrown& thrown)
    {
        if (auto* missing = thrown.As<System::ArgumentNullException>())
            return missing->parameterName->Utf8();
        return thrown.As<System::NullReferenceException>() ? "NullReferenceException" : thrown->message->Utf8();
    }
    return "nothing";
}

void CheckProperties()
{
    auto* object = New<GameObject>("object");
    auto* target = New<GameObject>("target");
    CallEngine<"Game.Engine::set_anchor_Injected">(object, Vector3{4, 5, 6});
    Expect(CallEngine<"Game.Engine::get_anchor_Injected", Vector3>(object) == Vector3{4, 5, 6});
    CallEngine<"Game.Engine::set_target">(object, target);
    Expect(CallEngine<"Game.Engine::get_target", GameObject*>(object) == target);
    Object::DestroyImmediate(target);
    Expect(!CallEngine<"Game.Engine::get_target", GameObject*>(object));
    object->SetLayer(3);
    Expect(CallEngine<"Game.Engine::get_layer", int32_t>(object) == 3);

    auto* curve = CallEngine<"Game.Engine::GetCurve", AnimationCurve*>();
    Expect(curve->GetKeys()->Length() == 1 && curve->Evaluate(0) == 2);
    auto* numbers = CallEngine<"Game.Engine::GetNumbers", Array<int32_t>*>();
    Expect(numbers->Length() == 2 && (*numbers)[1] == 5);
}

void CheckMissingArguments()
{
    auto* object = New<GameObject>("object");
    auto* gone = New<GameObject>("gone");
    Object::DestroyImmediate(gone);
    auto* curve = New<AnimationCurve>(std::initializer_list<Keyframe>{{1, 2}, {2, 3}});
    auto* weights = Array<float>::New(3);
    String* text = String::New("text");
    constexpr Object* kNone = nullptr;

    const auto join = [](Object* self, Object* other, String* text, Array<float>* weights, System::Object* curve,
                         System::Object* spare, Object* last)
    {
        return GetMissing(
            [&]
            {
                const int32_t sum =
                    CallEngine<"Game.Engine::Join", int32_t>(self, other, text, weights, curve, spare, last);
                Throw<System::InvalidOperationException>(std::to_string(sum));
            });
    };
    Expect(join(kNone, kNone, nullptr, nullptr, nullptr, nullptr, kNone) == "NullReferenceException");
    Expect(join(gone, object, text, weights, curve, nullptr, object) == "NullReferenceException");
    Expect(join(object, gone, nullptr, nullptr, nullptr, nullptr, kNone) == "other");
    Expect(join(object, object, nullptr, nullptr, nullptr, nullptr, kNone) == "text");
    Expect(join(object, object, text, nullptr, nullptr, nullptr, kNone) == "weights");
    Expect(join(object, object, text, weights, nullptr, nullptr, kNone) == "curve");
    Expect(join(object, object, text, weights, curve, nullptr, kNone) == "NullReferenceException");
    Expect(join(object, object, text, weights, curve, nullptr, object) == "9");
    Expect(join(object, object, text, weights, curve, curve, object) == "11");

    Expect(GetMissing([] { CallEngine<"Game.Engine::Use_Injected", int32_t>(Vector2Int{0, 0}); }) == "no handle");
    Expect(CallEngine<"Game.Engine::Use_Injected", int32_t>(Vector2Int{7, 0}) == 7);
    Expect(CallEngine<"Game.Engine::IsNull_Injected", bool>(Vector2Int{0, 0}));
    Expect(CallEngine<"Game.Engine::get_id_Injected", int32_t>(Vector2Int{7, 0}) == 7);

    auto* objects = Array<GameObject*>::New(2);
    const auto count = [&] { Expect(CallEngine<"Game.Engine::CountObjects", int32_t>(objects) == 2); };
    (*objects)[0] = (*objects)[1] = object;
    Expect(GetMissing(count) == "nothing");
    (*objects)[1] = nullptr;
    Expect(GetMissing(count) == "NullReferenceException");
}

void CheckResults()
{
    auto* array = Array<Vector3>::New(2);
    Expect(CallEngine<"Game.Engine::Find", int32_t>(array) == 2 && (*array)[1].x == 2);
    Expect(CallEngine<"Game.Engine::Find", int32_t>(Array<Vector3>::New(0)) == 0);
    Expect(GetMissing([] { CallEngine<"Game.Engine::Find", int32_t>(static_cast<Array<Vector3>*>(nullptr)); }) ==
           "results");

    auto* list = New<List<Vector3>>();
    const auto find = [&](int32_t count)
    { return CallEngine<"Game.Engine::FindAll", int32_t>(count, list) == count && list->Count() == count; };
    Expect(find(3) && (*list)[2].x == 3);
    Vector3* const items = list->begin();
    Expect(find(1) && list->begin() == items && items[0].x == 1 && items[1] == Vector3() && items[2] == Vector3());
    Expect(find(2) && list->begin() == items && items[1].x == 2);

    auto* object = New<GameObject>("object");
    auto* objects = New<List<GameObject*>>();
    Expect(CallEngine<"Game.Engine::FindObjects", int32_t>(object, objects) == 3 && (*objects)[0] == object);
}

const auto s_ArgumentCalls = Class<void>("Game.ArgumentCalls")
                                 .StaticMethod("CheckProperties", &CheckProperties)
                                 .StaticMethod("CheckMissingArguments", &CheckMissingArguments)
                                 .StaticMethod("CheckResults", &CheckResults);

} // namespace
