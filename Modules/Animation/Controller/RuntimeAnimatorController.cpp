/*
 * Keeps the links between a controller, the clips it depends on and the objects that use it, and
 * takes them apart when the controller goes away.
 */
#include "Modules/Animation/Controller/RuntimeAnimatorController.h"

#include "Modules/Animation/Clips/AnimationClip.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_ABSTRACT_CLASS(RuntimeAnimatorController, "Animation")

template <class TransferFunction>
void RuntimeAnimatorController::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(RuntimeAnimatorController)

void RuntimeAnimatorController::MainThreadCleanup()
{
    // Has to come before m_Users is cleared, or the message would reach nobody.
    m_Users.SendMessage(kOnDidModifyAnimatorController);
    m_Dependencies.Clear();
    m_Users.Clear();
    m_ChangeListeners.Release();
    Super::MainThreadCleanup();
}

void RuntimeAnimatorController::SetDependencies(const dynamic_array<PPtr<AnimationClip>>& clips)
{
    // Drops the old links first, so repeated calls don't pile them up.
    m_Dependencies.Clear();
    m_Dependencies.Reserve(clips.size());
    for (AnimationClip* clip : clips)
        if (clip)
            m_Dependencies.LinkMutually(clip->GetUsers());
}
