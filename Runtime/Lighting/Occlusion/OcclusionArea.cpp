/*
 * Stores a box and a view volume flag, and nothing here computes with them. Both setters report
 * the object as changed after the write, whereas Reset puts back the defaults of the header
 * without a report of its own.
 */
#include "Runtime/Lighting/Occlusion/OcclusionArea.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(OcclusionArea, "Core")

template <class TransferFunction>
void OcclusionArea::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_Size, "m_Size");
    transfer.Transfer(m_Center, "m_Center");
    transfer.Transfer(m_IsViewVolume, "m_IsViewVolume");
    // Pads the stream after the bool, so that what follows starts aligned.
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(OcclusionArea)

void OcclusionArea::Reset()
{
    Super::Reset();
    m_Size = Vector3f::kOne;
    m_Center = Vector3f::kZero;
    m_IsViewVolume = true;
}

void OcclusionArea::SetSize(const Vector3f& size)
{
    m_Size = size;
    ReportObjectChanged(this);
}

void OcclusionArea::SetCenter(const Vector3f& center)
{
    m_Center = center;
    ReportObjectChanged(this);
}
