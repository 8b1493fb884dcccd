/*
 * Registers and stores a component that holds one reference to a sky material: the accessors work
 * on the same reference that Transfer reads and writes.
 */
#include "Runtime/Lighting/Environment/Skybox.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"

REGISTER_NATIVE_CLASS(Skybox, "Core")

template <class TransferFunction>
void Skybox::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_CustomSkybox, "m_CustomSkybox");
}
IMPLEMENT_OBJECT_TRANSFER(Skybox)

Material* Skybox::GetMaterial() const
{
    return m_CustomSkybox;
}

void Skybox::SetMaterial(Material* material)
{
    m_CustomSkybox = material;
}
