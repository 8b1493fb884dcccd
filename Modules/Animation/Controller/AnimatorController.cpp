/*
 * Loads a controller whose state machine constant lies in the blocks of its own allocator, and
 * keeps the binding set built from its clips. Transfer fills and prepares the constant, then
 * AwakeFromLoad has the set built. When a clip changes or is deleted, OnClipChanged drops the set,
 * and the next GetAnimationSetBindings builds another.
 */
#include "Modules/Animation/Controller/AnimatorController.h"

#include "Modules/Animation/ClipBuilding/ClipBindingSet.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Serialize/ObjectTransfer.h"

static void InitializeAnimatorController()
{
    RegisterOldControllerNames();
    MessageHandler& messages = GetMessageHandler();
    messages.Register<AnimatorController, &AnimatorController::OnClipChanged>(kOnDidModifyMotion);
    messages.Register<AnimatorController, &AnimatorController::OnClipChanged>(kOnDidDeleteMotion);
}
REGISTER_NATIVE_CLASS(AnimatorController, "Animation", {.initialize = &InitializeAnimatorController})

AnimatorController::AnimatorController(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode), m_Allocator(4096, label)
{
}

template <class TransferFunction>
void AnimatorController::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(5);
    transfer.Align();
    // Remapping concerns references to objects. The constant names its clips by their place in
    // m_AnimationClips, which is transferred below.
    if constexpr (!TransferFunction::kIsRemapping)
    {
        TransferController(transfer);
        transfer.Transfer(m_TOS, "m_TOS");
    }
    transfer.Transfer(m_AnimationClips, "m_AnimationClips");
    transfer.Transfer(m_StateMachineBehaviourVectorDescription, "m_StateMachineBehaviourVectorDescription");
    transfer.Transfer(m_StateMachineBehaviours, "m_StateMachineBehaviours");
    transfer.Transfer(m_MultiThreadedStateMachine, "m_MultiThreadedStateMachine", kMetaHidden);
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(AnimatorController)

template <class TransferFunction>
void AnimatorController::TransferController(TransferFunction& transfer)
{
    const uint64_t outerUserData = transfer.GetUserData();
    // Nested Transfer functions get the allocator from here when they have to allocate. The cast
    // to the base comes first, because the number must be the address of a RuntimeAllocator when
    // it is turned back.
    transfer.SetUserData(reinterpret_cast<uint64_t>(static_cast<RuntimeAllocator*>(&m_Allocator)));
    transfer.Transfer(m_ControllerSize, "m_ControllerSize");
    if constexpr (TransferFunction::kIsTypeTree)
    {
        // A type tree needs just the layout, so a temporary constant does and m_Allocator stays
        // untouched.
        ControllerConstant example;
        transfer.Transfer(example, "m_Controller");
    }
    else
    {
        if (!m_Controller)
        {
            // Uses m_ControllerSize, which therefore has to be transferred before the constant.
            ReserveForStoredTree(m_Allocator, m_ControllerSize, transfer);
            m_Controller = m_Allocator.New<ControllerConstant>();
        }
        transfer.Transfer(*m_Controller, "m_Controller");
        if (TransferFunction::kIsReading && !PrepareController(*m_Controller, m_Allocator))
        {
            // The constant lies in the allocator's blocks, so the pointer must go along with them.
            // GetAsset then returns null, and no bindings are built.
            m_Controller = nullptr;
            m_Allocator.Reset();
        }
    }
    transfer.SetUserData(outerUserData);
}

void AnimatorController::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    GetAnimationSetBindings(); // now rather than when somebody plays
}

std::shared_ptr<const ClipBindingSet> AnimatorController::GetAnimationSetBindings()
{
    if (!m_ClipBindingSet && m_Controller)
    {
        SetDependencies(m_AnimationClips); // each time: clips that were unloaded are other objects now
        m_ClipBindingSet = BuildClipBindingSet(m_AnimationClips);
    }
    return m_ClipBindingSet;
}

core::string AnimatorController::StringFromID(uint32_t id)
{
    const auto name = m_TOS.find(id);
    return name == m_TOS.end() ? core::string() : name->second;
}

void AnimatorController::OnClipChanged()
{
    // Dropped before anybody is told, so that whoever asks in response gets a new set. Holders of
    // the old one keep it alive.
    m_ClipBindingSet = nullptr;
    GetChangeListeners().Notify(kAssetChanged);
    GetUsers().SendMessage(kOnDidModifyAnimatorController);
}
