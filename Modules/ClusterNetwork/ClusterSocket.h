#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Network/ServerSocket.h"
#include "Runtime/Network/SocketStream.h"

#include <memory>
#include <optional>

// How the nodes of a cluster talk to each other, over TCP. The master sends, and each of the others, its slaves,
// answers with an Ack. All wait for each other: they run in lockstep. A node that loses the others ends the game. Main
// thread only.

enum class ClusterMessageType : uint8_t
{
    Invalid,
    Start, ///< once: tells the slave its number
    Ack,
    Data ///< the state of a frame
};

/// The beginning of each message. Its data follow.
struct ClusterMessageHeader
{
    uint8_t destination; ///< the slave's number, also in messages from it
    ClusterMessageType type;
    uint8_t sequence;
    uint8_t dataByte; ///< the type's initial, for people who read the traffic
    uint16_t size;
    uint16_t reserved;
};
static_assert(sizeof(ClusterMessageHeader) == 8);

struct ClusterAddress
{
    core::string ipv4;
    uint16_t port; ///< 0: any
};
/// Reads an address like "127.0.0.1:7000" or "127.0.0.1:*". Returns nothing, and logs an error, when it is none.
std::optional<ClusterAddress> ParseClusterAddress(core::string_ref text);

/// Has both kinds of sockets print all that they do.
void SetClusterDebugLogging(bool isOn);

/// Ends the game after a fault that nobody can go on with.
[[noreturn]] void EndClusterGame(const char* format, ...) __attribute__((format(printf, 1, 2)));

/// One end of a connection between two nodes.
class ClusterConnection
{
public:
    explicit ClusterConnection(int descriptor) : m_Stream(descriptor, true) {}

    // These return false when the other end has gone.
    bool Send(ClusterMessageHeader header, const void* payload);
    /// Waits for the next message, however long the other node takes to load a scene.
    bool Receive(ClusterMessageHeader& header, dynamic_array<uint8_t>& payload);

private:
    SocketStream m_Stream;
};

/// The master's side.
class MasterSocket
{
public:
    explicit MasterSocket(core::string_ref address);

    /// The port on which it listens, or -1.
    int GetPort() const { return m_Listener ? m_Listener->GetPort() : -1; }
    /// Waits until all slaves are there. Returns how many are.
    int32_t AcceptSlaves(int32_t expectedCount);
    /// Sends the message to all of them. Returns false when it doesn't reach one.
    bool SendMessage(ClusterMessageType type, const void* payload = nullptr, size_t size = 0);
    /// Waits for the answers to the last message. The game ends when an answer comes later than that and others are
    /// still missing.
    void WaitForAcks(int32_t milliseconds);
    void NextSequence() { ++m_Sequence; } ///< after 255 comes 0

private:
    dynamic_array<std::unique_ptr<ClusterConnection>> m_Slaves; // number 1 is the first
    std::unique_ptr<ServerSocket> m_Listener;
    uint8_t m_Sequence = 0;
};

/// A slave's side.
class SlaveSocket
{
public:
    explicit SlaveSocket(core::string_ref masterAddress) : m_MasterAddress(masterAddress) {}

    /// Tries to reach the master for a minute or two.
    bool Subscribe();
    bool WaitForStart();
    void WaitForData(dynamic_array<uint8_t>& payload);
    bool SendAck();

private:
    core::string m_MasterAddress;
    std::unique_ptr<ClusterConnection> m_Master;
    uint8_t m_Sequence = 0;
    uint8_t m_ConnectionId = 0;
};
