#pragma once

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <utility>

/// Destroys somebody as soon as it gets a message, as scripts may do:
///
///     Meddler::AddTo(transform);
///     Meddler::s_Message = &kOnTransformParentChanged;
///     Meddler::s_Victim = &gameObject;
///
/// For one source of a test program.
class Meddler : public Component
{
    DECLARE_NATIVE_CLASS(Meddler, Component, 5402)
    DECLARE_OBJECT_TRANSFER()

public:
    using Component::Component;

    static void InitializeClass()
    {
        GetMessageHandler().Register<Meddler, &Meddler::Hear<kOnBeforeTransformParentChanged>>(
            kOnBeforeTransformParentChanged);
        GetMessageHandler().Register<Meddler, &Meddler::Hear<kOnTransformParentChanged>>(kOnTransformParentChanged);
        GetMessageHandler().Register<Meddler, &Meddler::Hear<kOnTransformChildrenChanged>>(kOnTransformChildrenChanged);
    }
    static void AddTo(Transform& transform)
    {
        transform.GetGameObject().AddComponentInternal(&GetClassType(), nullptr, nullptr);
    }

    static inline const MessageIdentifier* s_Message = nullptr;
    static inline GameObject* s_Victim = nullptr;

private:
    template <MessageIdentifier& kMessage>
    void Hear()
    {
        if (&kMessage == s_Message)
            DestroyObjectImmediate(std::exchange(s_Victim, nullptr));
    }
};
template <class TransferFunction>
void Meddler::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(Meddler)
REGISTER_NATIVE_CLASS(Meddler, "Test", {.initialize = &Meddler::InitializeClass})
