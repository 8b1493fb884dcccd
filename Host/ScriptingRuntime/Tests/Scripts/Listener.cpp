#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{

/// A class whose objects a script hands to the player's ObjectDispatcher. The test registers the internal calls.
struct TypeListener : System::Object
{
    void Invoke(Array<QuarnEngine::Object*>* changed, int64_t changedIDs, int64_t destroyedIDs, int changedCount,
                int destroyedCount, System::Object* userObject)
    {
        static InternalCall<void(Array<QuarnEngine::Object*>*, int64_t, int64_t, int, int, System::Object*)> s_Call(
            "Game.TypeListener::OnChanges");
        s_Call(changed, changedIDs, destroyedIDs, changedCount, destroyedCount, userObject);
    }
};

struct TransformListener : System::Object
{
    void Invoke(int64_t instanceIDs, int64_t parentIDs, int64_t matrices, int64_t positions, int64_t rotations,
                int64_t scales, int count, System::Object* userObject)
    {
        static InternalCall<void(int64_t, int64_t, int64_t, int64_t, int64_t, int64_t, int, System::Object*)> s_Call(
            "Game.TransformListener::OnChanges");
        s_Call(instanceIDs, parentIDs, matrices, positions, rotations, scales, count, userObject);
    }
};

/// Goes through the life of a dispatcher: creates it, asks for the changes, and destroys it.
void FollowGameObjects()
{
    static InternalCall<void*()> s_Create("QuarnEngine.ObjectDispatcher::CreateDispatchSystemHandle");
    static InternalCall<void(void*, Type*, int)> s_Enable("QuarnEngine.ObjectDispatcher::EnableTypeTracking");
    static InternalCall<void(void*, Type*, System::Object*, bool, bool, System::Object*)> s_Dispatch(
        "QuarnEngine.ObjectDispatcher::DispatchTypeChangesAndClear");
    static InternalCall<void(void*)> s_Destroy("QuarnEngine.ObjectDispatcher::DestroyDispatchSystemHandle");
    void* system = s_Create();
    s_Enable(system, Type::Of<GameObject>(), 1);
    s_Dispatch(system, Type::Of<GameObject>(), New<TypeListener>(), true, false, nullptr);
    s_Destroy(system);
}

const auto s_TypeListener = Class<TypeListener, System::Object>("Game.TypeListener")
                                .Method("Invoke", &TypeListener::Invoke)
                                .StaticMethod("FollowGameObjects", &FollowGameObjects);
const auto s_TransformListener =
    Class<TransformListener, System::Object>("Game.TransformListener").Method("Invoke", &TransformListener::Invoke);

} // namespace
