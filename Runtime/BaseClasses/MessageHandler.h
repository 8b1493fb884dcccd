#pragma once

#include "Runtime/BaseClasses/MessageIdentifier.h"
#include "Runtime/BaseClasses/Object.h"
#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/DynamicBitSet.h"

#include <bit>

/// The argument of a message: nothing, a number, or an object or record that the sender keeps alive.
struct MessageArgument
{
    MessageArgument() = default;
    explicit MessageArgument(int32_t number) : type(&GetValueType(kIntType)), value(uint32_t(number)) {}
    explicit MessageArgument(float number) : type(&GetValueType(kFloatType)), value(std::bit_cast<uint32_t>(number)) {}
    explicit MessageArgument(bool flag) : type(&GetValueType(kBoolType)), value(flag) {}
    /// The argument counts as the message's parameter type, whatever the object's own class.
    template <class T>
    explicit MessageArgument(T* object) : MessageArgument(T::GetClassType(), object)
    {
    }
    MessageArgument(const NativeTypeRecord& type, void* record)
        : type(&type), value(reinterpret_cast<uintptr_t>(record))
    {
    }

    template <class T>
    T Get() const
    {
        if constexpr (std::is_pointer_v<T>)
            return reinterpret_cast<T>(value);
        else if constexpr (std::is_same_v<T, bool>)
            return value != 0;
        else
            return std::bit_cast<T>(uint32_t(value));
    }

    const NativeTypeRecord* type = nullptr;
    uint64_t value = 0;
    ScriptingObjectPtr scriptObject = nullptr; ///< the argument for scripts, when the sender has made it already
};
static_assert(sizeof(MessageArgument) == 24);

/// Knows which classes answer which messages.
///
/// Classes register when they are initialised; a component answers what its nearest base class registered for:
///
///     GetMessageHandler().Register<Renderer, &Renderer::OnLayersChanged>(kOnLayersChanged);
///
/// Before sending a message, ask whether the class answers it, which is a look at one bit. Main thread only.
class MessageHandler
{
public:
    using Callback = void (*)(Object* receiver, int32_t messageID, MessageArgument& argument);
    using Query = bool (*)(Object* receiver, int32_t messageID, MessageArgument& argument);

    /// Numbers the messages, once all classes have their runtime type indices.
    void Initialize();
    /// Settles who answers what, once all classes are initialised. Nothing is answered before.
    void ResolveCallbacks();
    void Cleanup(); ///< from here on, nothing is answered

    /// A null parameter type takes any argument. The last registration of a class for a message holds.
    void RegisterMessageCallback(const NativeTypeRecord& type, const MessageIdentifier& message, Callback callback,
                                 const NativeTypeRecord* parameterType = nullptr);
    /// For script components: `dispatch` gets all messages for scripts that have no native callback, and `query` tells
    /// whether the script would answer.
    void RegisterScriptMessageCallbacks(const NativeTypeRecord& type, Callback dispatch, Query query);

    /// A method as callback, with or without a parameter: int32_t, float, bool, or a pointer to a native class.
    template <class T, auto kMethod>
    void Register(const MessageIdentifier& message)
    {
        RegisterMethod<T, kMethod>(message, kMethod);
    }

    bool SupportsMessage(uint32_t runtimeTypeIndex, const MessageIdentifier& message) const
    {
        return m_Support.Test(size_t(message.GetID()) * m_Rows.size() + runtimeTypeIndex);
    }
    /// Calls the receiver only when its class supports the message.
    void InvokeMessage(Object* receiver, int32_t messageID, MessageArgument& argument) const;
    /// Whether this very object would do something: its script may lack the method.
    bool WillAnswerMessage(Object* receiver, const MessageIdentifier& message) const;

    const dynamic_array<MessageIdentifier*>& GetMessages() const { return m_Messages; } ///< by ID
    const MessageIdentifier& GetMessageByID(int32_t messageID) const { return *m_Messages[messageID]; }
    int32_t GetImplementedMaskMessageCount() const { return m_ImplementedMaskMessageCount; }

private:
    struct Entry
    {
        Callback callback = nullptr;
        const NativeTypeRecord* parameterType = nullptr;
    };
    struct Row
    {
        dynamic_array<Entry> entries; // by message ID
        Callback scriptDispatch = nullptr;
        Query scriptQuery = nullptr;
    };

    template <class T, auto kMethod, class Base>
    void RegisterMethod(const MessageIdentifier& message, void (Base::*)())
    {
        RegisterMessageCallback(T::GetClassType(), message,
                                [](Object* receiver, int32_t, MessageArgument&)
                                { (static_cast<T*>(receiver)->*kMethod)(); });
    }
    template <class T, auto kMethod, class Base, class Parameter>
    void RegisterMethod(const MessageIdentifier& message, void (Base::*)(Parameter))
    {
        RegisterMessageCallback(
            T::GetClassType(), message,
            [](Object* receiver, int32_t, MessageArgument& argument)
            { (static_cast<T*>(receiver)->*kMethod)(argument.Get<Parameter>()); },
            &TypeOf(static_cast<Parameter*>(nullptr)));
    }
    static const NativeTypeRecord& TypeOf(int32_t*) { return GetValueType(kIntType); }
    static const NativeTypeRecord& TypeOf(float*) { return GetValueType(kFloatType); }
    static const NativeTypeRecord& TypeOf(bool*) { return GetValueType(kBoolType); }
    template <class T>
    static const NativeTypeRecord& TypeOf(T**)
    {
        return T::GetClassType();
    }

    bool IsSupported(uint32_t runtimeTypeIndex, const MessageIdentifier& message) const;

    dynamic_array<MessageIdentifier*> m_Messages;
    int32_t m_ImplementedMaskMessageCount = 0;
    dynamic_array<Row> m_Rows; // by runtime type index
    DynamicBitSet m_Support;   // for each message a bit for each class
};

MessageHandler& GetMessageHandler();
