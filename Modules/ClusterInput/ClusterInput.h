#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector3f.h"

/// The kinds of devices that an input of a cluster can be bound to.
enum ClusterInputType : int32_t
{
    kClusterButton = 0,
    kClusterAxis = 1,
    kClusterTracker = 2,
    kClusterCustom = 3 ///< scripts set it
};

/// A value that all nodes of a cluster have alike.
struct ClusterInput
{
    static const char* GetTypeString() { return "ClusterInput"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Name, "m_Name");
        transfer.Transfer(m_DeviceName, "m_DeviceName");
        transfer.Transfer(m_ServerUrl, "m_ServerUrl");
        transfer.Transfer(m_Index, "m_Index");
        transfer.Transfer(m_Type, "m_Type");
    }
    /// The values alone, for the other nodes.
    template <class TransferFunction>
    void TransferClusterState(TransferFunction& transfer)
    {
        transfer.Transfer(isDown, "isDown");
        transfer.Transfer(axis, "axis");
        transfer.Transfer(position, "position");
        transfer.Transfer(rotation, "rotation");
    }

    core::string m_Name;
    core::string m_DeviceName;
    core::string m_ServerUrl;
    int32_t m_Index = 0; ///< of the button, the axis or the sensor
    int32_t m_Type = kClusterButton;

    bool isDown = false;
    float axis = 0;
    Vector3f position = Vector3f::kZero;
    Quaternionf rotation = Quaternionf::kIdentity;

    core::string remoteKey; ///< of the device in ClusterInputRemoteTable. Empty: it isn't known yet
};
