#include "Tests/Support/RenderingListener.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Camera/Rendering/CameraCallbacks.h"
#include "Runtime/Graphics/Renderer.h"
#include "Tests/Support/MessageAnswer.h"
#include "Tests/Support/ToldStory.h"

REGISTER_NATIVE_CLASS(RenderingListener, "Test", {.initialize = &RenderingListener::InitializeClass})

static const MessageIdentifier* const kMoments[] = {&kOnPreCull,       &kOnPreRender,       &kOnPostRender,
                                                    &kOnBecameVisible, &kOnBecameInvisible, &kOnWillRenderObject};

void RenderingListener::InitializeClass()
{
    for (const MessageIdentifier* moment : kMoments)
        MessageAnswer::Register(GetClassType(), {moment});
}

uint32_t RenderingListener::GetImplementedMessageMask()
{
    return 1U << kOnWillRenderObject.GetID();
}

void LookWhileScriptsAct(ToldStory& story, const std::function<void()>& look, const std::function<void()>& change)
{
    int left = 1 + story.Pick(3);
    const std::function<void()> await = [&]
    {
        MessageAnswer::s_Awaited = story.Pick(kMoments);
        MessageAnswer::s_Next = [&]
        {
            story.Tell("a frame is seen, and in %s", MessageAnswer::s_Awaited->GetName());
            change();
            if (--left > 0)
                await();
        };
    };
    await();
    look();
    MessageAnswer::s_Next = nullptr;
    MessageAnswer::s_Awaited = nullptr;
}
