#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Serialize/JSONWrite.h"

#include <optional>

/// How an event is queued and sent.
enum EventPriority : uint32_t
{
    kEventClosesContainer = 1, ///< later events go into another container
    kEventSavesContainer = 2,  ///< the container is written to disk at once
    kEventSkipsPending = 4,    ///< the event doesn't wait until the session runs
    kEventHighPriority = 8,
    kEventNeverSaved = 16,
    kEventUploadedAtOnce = 32, ///< the event gets a request of its own
};

/// Something that has happened, on its way to the statistics. To report something, derive a class that writes what
/// there is to tell, make one on the stack, and queue it: it becomes a line of text then, and is not needed any more.
class EventRecord
{
public:
    EventRecord(core::string_ref name, uint32_t priority) : name(name), priority(priority) {}
    virtual ~EventRecord() = default;

    /// Writes the fields into the object that is open. The base class writes the two times.
    virtual void WriteFields(JSONWrite& writer) const;

    core::string name;
    uint32_t priority; ///< bits of EventPriority

    // These are set when the event is queued.
    uint64_t ts = 0;          ///< milliseconds since 1970
    uint64_t tSinceStart = 0; ///< microseconds since the engine started. 0 isn't sent.
};

/// An event that tells whatever was written into its parameters:
///
///     ParamsEventRecord event("appInstall", kEventClosesContainer);
///     event.GetParameters().Transfer(version, "app_ver");
///     service.QueueEventNow(event);
///
/// The parameters stay: the event can be queued again.
class ParamsEventRecord : public EventRecord
{
public:
    ParamsEventRecord(core::string_ref name, uint32_t priority) : EventRecord(name, priority), m_Own(std::in_place) {}
    /// The parameters belong to somebody else, who keeps them as long as the event.
    ParamsEventRecord(core::string_ref name, JSONWrite& parameters) : EventRecord(name, 0), m_Parameters(&parameters) {}
    ParamsEventRecord(const ParamsEventRecord&) = delete;

    /// Returns the writer for the event's parameters, which are the members of its object.
    JSONWrite& GetParameters() { return m_Own ? *m_Own : *m_Parameters; }

    void WriteFields(JSONWrite& writer) const override;

    /// Writes the stored fields of a script's object as parameters. Null has none.
    static void FillFromScriptingObject(JSONWrite& parameters, ScriptingObjectPtr object);

    /// Writes the members of a JSON object as parameters. Returns false when the text isn't such an object.
    static bool FillFromJson(JSONWrite& parameters, core::string_ref json);

protected:
    /// The name of the member that holds the parameters. If it is empty, they stand among the event's own members.
    core::string m_ParameterKey;

private:
    std::optional<JSONWrite> m_Own;
    JSONWrite* m_Parameters = nullptr; // used if there are no own ones
};

/// Writes the event as the servers know it: one line of JSON, {"type":"analytics.appStart.v1","msg":{...}}. With
/// version 0 the type is the bare name, and there is no "msg". The type's name is stored, too, unless that is null; the
/// prefix may be.
void SerializeEvent(const EventRecord& event, core::string* typeName, core::string& text, uint32_t version,
                    const char* prefix);
