/*
 * Turns an event into one line of JSON. SerializeEvent builds the type's name, opens "msg" if
 * there is a version, and leaves the members to the virtual WriteFields. ParamsEventRecord puts
 * its parameters first and the times of the base class after them.
 */
#include "Modules/Analytics/Events/EventRecord.h"

#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/Serialization/TransferManagedObject.h"
#include "Runtime/Serialize/JSONText.h"

#include <charconv>

void EventRecord::WriteFields(JSONWrite& writer) const
{
    writer.Transfer(ts, "ts");
    if (tSinceStart != 0)
        writer.Transfer(tSinceStart, "t_since_start");
}

void ParamsEventRecord::WriteFields(JSONWrite& writer) const
{
    // The parameters are made into text and copied from there. Their own writer stays as it is, so
    // the event can be written again.
    core::string parameters(kMemTempAlloc);
    (m_Own ? *m_Own : *m_Parameters).OutputToString(parameters, false);
    const JSONText json{parameters};
    // Empty parameters leave no member behind when there is a key for them.
    if (m_ParameterKey.empty())
        writer.TransferBasicData(JSONMembers{parameters});
    else if (parameters != "{}")
        writer.Transfer(json, m_ParameterKey.c_str());
    EventRecord::WriteFields(writer);
}

void ParamsEventRecord::FillFromScriptingObject(JSONWrite& parameters, ScriptingObjectPtr object)
{
    if (object)
        TransferManagedObject(parameters, object, scripting_object_get_class(object));
}

bool ParamsEventRecord::FillFromJson(JSONWrite& parameters, core::string_ref json)
{
    core::string compact(kMemTempAlloc);
    if (!MinifyJSON(json, compact))
        return false;
    parameters.TransferBasicData(JSONMembers{compact});
    return true;
}

void SerializeEvent(const EventRecord& event, core::string* typeName, core::string& text, uint32_t version,
                    const char* prefix)
{
    core::string type;
    if (version != 0 && prefix)
        (type += prefix) += '.';
    type += event.name;
    if (version != 0)
    {
        // The largest uint32_t, 4294967295, has ten digits. to_chars adds no zero at the end, so
        // the length is passed along.
        char digits[10];
        type += ".v";
        type.append(digits, std::to_chars(digits, std::end(digits), version).ptr - digits);
    }
    if (typeName)
        *typeName = type;

    JSONWrite writer;
    writer.Transfer(type, "type");
    if (version == 0)
    {
        event.WriteFields(writer);
    }
    else
    {
        writer.BeginField("msg");
        event.WriteFields(writer);
        writer.EndField();
    }
    writer.OutputToString(text, false);
}
