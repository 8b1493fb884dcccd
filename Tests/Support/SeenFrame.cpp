#include "Tests/Support/SeenFrame.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Rendering/CameraCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Renderer.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/MessageAnswer.h"
#include "Tests/Support/ToldStory.h"

namespace
{
const MessageIdentifier* const kMoments[] = {&kOnPreCull,       &kOnPreRender,       &kOnPostRender,
                                             &kOnBecameVisible, &kOnBecameInvisible, &kOnWillRenderObject};
bool s_IsFrameSeen;

/// A script on a camera, or on what it sees.
class RenderingListener : public Component
{
    DECLARE_NATIVE_CLASS(RenderingListener, Component, 5521)

public:
    using Component::Component;
    uint32_t GetImplementedMessageMask() override { return 1U << kOnWillRenderObject.GetID(); }
    static void InitializeClass()
    {
        for (const MessageIdentifier* const moment : kMoments)
            MessageAnswer::Register(GetClassType(), {moment});
    }

    template <class T>
    static void AddToAll()
    {
        for (T* each : FindAllObjectsInOrder<T>())
            if (GameObject* const object = each->GetGameObjectPtr();
                object && !object->GetComponent<RenderingListener>())
                GameObjectSystem::Add<RenderingListener>(*object);
    }
};
REGISTER_NATIVE_CLASS(RenderingListener, "Test", {.initialize = &RenderingListener::InitializeClass})
} // namespace

void SeeFrame(ToldStory& story, const std::function<void()>& look, const std::function<void()>& change)
{
    if (s_IsFrameSeen)
        return; // no frames within frames
    story.Tell("a frame is seen");
    if (story.Toss())
        return look();
    RenderingListener::AddToAll<Camera>();
    RenderingListener::AddToAll<Renderer>();
    int left = 1 + story.Pick(3);
    const std::function<void()> await = [&]
    {
        MessageAnswer::s_Awaited = story.Pick(kMoments);
        MessageAnswer::s_Next = [&]
        {
            story.Tell("in %s:", MessageAnswer::s_Awaited->GetName());
            change();
            if (--left > 0)
                await();
        };
    };
    await();
    s_IsFrameSeen = true;
    look();
    s_IsFrameSeen = false;
    MessageAnswer::s_Next = nullptr;
    MessageAnswer::s_Awaited = nullptr;
}

bool IsFrameSeen()
{
    return s_IsFrameSeen;
}

bool MayScriptsDestroy()
{
    return (GetExecutionRestrictions() & kNoDestruction) == 0;
}
