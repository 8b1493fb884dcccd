#pragma once

#include "Runtime/BaseClasses/NativeTypeRecord.h"

template <class T>
class dynamic_array;

enum MessageOptions : uint32_t
{
    kMessageToScripts = 1,               ///< scripts answer it with a method of the same name
    kMessageSkipsDisabledBehaviours = 4, ///< scripts answer it only while they are enabled
    kMessageInImplementedMask = 8,       ///< each component has a mask that tells whether it implements the message
};

/// A message that components send one another, and scripts. It is declared once, beside the code that sends it:
///
///     inline MessageIdentifier kOnJointBreak("OnJointBreak", kMessageToScripts, "float");
///     ...
///     gameObject.SendMessage(kOnJointBreak, MessageArgument(force));
class MessageIdentifier
{
public:
    /// The parameter's type is a native class, or one of ValueTypes.h. A script's method may take the script class
    /// `scriptParameterClassName` instead. The names must last.
    explicit MessageIdentifier(const char* name, uint32_t options = 0, const char* parameterTypeName = nullptr,
                               const char* scriptParameterClassName = nullptr);
    MessageIdentifier(const MessageIdentifier&) = delete;
    ~MessageIdentifier();

    const char* GetName() const { return m_Name; }
    bool HasParameter() const { return m_ParameterTypeName; }
    const char* GetScriptParameterClassName() const { return m_ScriptParameterClassName; }
    /// Returns null when there is none, or when this build lacks the class.
    const NativeTypeRecord* GetParameterType() const { return m_ParameterType; }
    uint32_t GetOptions() const { return m_Options; }
    bool HasOption(MessageOptions option) const { return m_Options & option; }

    /// IDs begin at 0. The messages in the implemented mask come first: the ID is their bit.
    int32_t GetID() const { return m_ID; }

private:
    friend class MessageHandler;

    /// Numbers all messages, finds their parameter types, and returns the messages in the order of their IDs.
    static dynamic_array<MessageIdentifier*> RegisterAllMessages();
    void ReportConflict(const MessageIdentifier& other) const;

    const char* m_Name;
    const char* m_ScriptParameterClassName;
    const char* m_ParameterTypeName;
    const NativeTypeRecord* m_ParameterType = nullptr;
    uint32_t m_Options;
    int32_t m_ID = -1;
    MessageIdentifier* m_Next; // declared before this one
};
