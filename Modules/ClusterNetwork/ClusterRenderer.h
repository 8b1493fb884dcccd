#pragma once

#include "Modules/ClusterNetwork/ClusterSocket.h"
#include "Runtime/Modules/ClusterRendererInterface.h"

/// This player's part in a cluster. Started with "-server 2 192.168.0.1:7000" it is the master of two slaves; with
/// "-client 1 192.168.0.1:7000", the first of these; otherwise it is alone. Main thread only.
class ClusterNode
{
public:
    ClusterNode(int32_t inIndex, int32_t inTimeout, bool inIsMaster)
        : index(inIndex), timeout(inTimeout), isMaster(inIsMaster)
    {
    }
    virtual ~ClusterNode() = default;

    /// Waits until all nodes are at the same frame, with the same state. Called once a frame.
    virtual void Synchronize() = 0;
    virtual bool IsDisconnected() const = 0;

    int32_t index;         ///< for scripts
    const int32_t timeout; ///< in milliseconds
    const bool isMaster;
};

/// Tells all slaves the state of each frame, and goes on when they have it.
class ClusterMasterNode final : public ClusterNode
{
public:
    ClusterMasterNode(int32_t slaveCount, core::string_ref address, int32_t timeout)
        : ClusterNode(-1, timeout, true), m_Socket(address), m_ExpectedCount(slaveCount), m_ConnectedCount(slaveCount)
    {
    }

    void Synchronize() override;
    bool IsDisconnected() const override { return m_ConnectedCount != m_ExpectedCount; }

private:
    /// These numbers are printed after so many frames, and start over.
    struct Statistics
    {
        void Print() const;

        uint32_t frameCount = 0;
        double elapsed = 0; // in seconds, as the others
        double lastFrame = 0;
        double publishing = 0;
        double waiting = 0;
        uint64_t byteCount = 0;
    };

    void Start();

    MasterSocket m_Socket;
    const int32_t m_ExpectedCount;
    int32_t m_ConnectedCount;
    bool m_IsStarted = false;
    Statistics m_Statistics;
};

/// Takes over the master's state in each frame.
class ClusterSlaveNode final : public ClusterNode
{
public:
    ClusterSlaveNode(int32_t index, core::string_ref masterAddress, int32_t timeout)
        : ClusterNode(index, timeout, false), m_Socket(masterAddress)
    {
    }

    void Synchronize() override;
    bool IsDisconnected() const override { return false; }

private:
    bool Start();
    void SendAck();

    SlaveSocket m_Socket;
    bool m_IsStarted = false;
};

/// Joins a player to its cluster. There is one in games that clusters may play, even while the player is alone.
class ClusterRendererModule final : public ClusterRendererInterface
{
public:
    /// Takes its settings from the command line.
    ClusterRendererModule();

    bool IsMasterOfCluster() const override { return !m_Node || m_Node->isMaster; }
    bool IsDisconnected() const override { return !m_Node || m_Node->IsDisconnected(); }
    int32_t GetNodeIndex() const { return m_Node ? m_Node->index : -1; }
    void SetNodeIndex(int32_t index);

    void Synchronize();
    /// Leaves the cluster. The other nodes hear of it.
    void Shutdown() { m_Node.reset(); }

private:
    std::unique_ptr<ClusterNode> m_Node; // null: the player is alone
};

/// Binds the calls of scripts.
void BindClusterNetwork();
