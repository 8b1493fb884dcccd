#include "Modules/Animation/Clips/Motion.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_ABSTRACT_CLASS(Motion, "Animation")

template <class TransferFunction>
void Motion::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(Motion)

void Motion::MainThreadCleanup()
{
    m_Users.Clear();
    m_ChangeListeners.Release();
    Super::MainThreadCleanup();
}
