#pragma once

#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Joints/Joint.h"
#include "Runtime/Serialize/ObjectTransfer.h"

// The stored fields that joints share. Each class has its own between them.

template <class TransferFunction>
void Joint::TransferConnections(TransferFunction& transfer)
{
    Component::Transfer(transfer);
    transfer.Transfer(m_ConnectedBody, "m_ConnectedBody");
    transfer.Transfer(m_ConnectedArticulationBody, "m_ConnectedArticulationBody");
}

template <class TransferFunction>
void Joint::TransferAnchors(TransferFunction& transfer, bool hasAxis)
{
    transfer.Transfer(m_Anchor, "m_Anchor");
    if (hasAxis)
        transfer.Transfer(m_Axis, "m_Axis");
    transfer.Transfer(m_AutoConfigureConnectedAnchor, "m_AutoConfigureConnectedAnchor");
    transfer.Align();
    transfer.Transfer(m_ConnectedAnchor, "m_ConnectedAnchor", kMetaNotAnimatable);
}

template <class TransferFunction>
void Joint::TransferCommonSettings(TransferFunction& transfer)
{
    transfer.Transfer(m_BreakForce, "m_BreakForce");
    transfer.Transfer(m_BreakTorque, "m_BreakTorque");
    transfer.Transfer(m_EnableCollision, "m_EnableCollision");
    transfer.Transfer(m_EnablePreprocessing, "m_EnablePreprocessing");
    transfer.Align();
    transfer.Transfer(m_MassScale, "m_MassScale", kMetaNotAnimatable);
    transfer.Transfer(m_ConnectedMassScale, "m_ConnectedMassScale", kMetaNotAnimatable);
}
