#include "Runtime/Camera/Halos/Halo.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Camera/Halos/HaloManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(Halo, "Core")

template <class TransferFunction>
void Halo::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Color, "m_Color");
    transfer.Transfer(m_Size, "m_Size");
}
IMPLEMENT_OBJECT_TRANSFER(Halo)

void Halo::Reset()
{
    Super::Reset();
    m_Color = ColorRGBA32(128, 128, 128, 255);
    m_Size = 5.0F;
}

void Halo::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (IsAddedToManager())
        AddToManager();
}

void Halo::AddToManager()
{
    GetHaloManager().UpdateHalo(*this, m_Color, m_Size);
}

void Halo::RemoveFromManager()
{
    GetHaloManager().RemoveHalo(*this);
}
