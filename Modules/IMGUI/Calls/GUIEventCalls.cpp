/*
 * Registers the native side of the script class named by EVENT: its field properties, its creation
 * and destruction, and its access to the event queue. Each property reads or writes the InputEvent
 * behind the script object directly. Calls that depend on the window's state first go through
 * GetStateOf, which picks the GUIState by the event's own displayIndex, so that field must be
 * right before type, GetTypeForControl or Internal_SetNativeEvent is used. Scripts own the events
 * they create or copy here and give them back through Internal_Destroy.
 */
#include "Modules/IMGUI/Calls/IMGUICalls.h"
#include "Modules/IMGUI/GUIState.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Input/GUIEventManager.h"

#define EVENT "QuarnEngine.Event"

using EventReceiver = NativeReceiver<InputEvent>;

/// Scripts take numbers of 32 bits, with their sign, whatever the field has.
template <auto kField, class Value = int32_t>
static void BindField(const char* property)
{
    // The getter hands out a converted copy, and the setter converts back to the field's own type.
    // A field narrower than Value therefore keeps only what fits into it.
    BindProperty<[](EventReceiver self) { return Value((*self).*kField); },
                 [](EventReceiver self, ScriptArgument<Value> value)
                 { (*self).*kField = std::remove_reference_t<decltype((*self).*kField)>(value); }>(EVENT, property);
}

static GUIState& GetStateOf(const InputEvent& event)
{
    return GetGUIStateOfDisplay(event.displayIndex);
}

/// Frees an event that a script owns.
static void DestroyEvent(InputEvent* event)
{
    // Must come before the delete, because it needs a live event, and SetNativeEvent may have
    // given this pointer to a GUIState.
    ForgetGUIEvent(*event);
    delete event;
}

static InputEvent* CreateEvent(int32_t displayIndex)
{
    auto* event = new InputEvent;
    // Decides which GUIState the later calls on this event work with.
    event->displayIndex = displayIndex;
    return event;
}

static void CopyFromPtr(EventReceiver self, const InputEvent* source)
{
    // A null source leaves the receiver as it was.
    if (source)
        *self = *source;
}

static void SetNativeEvent(InputEvent* event)
{
    // The check must come first, because GetStateOf reads displayIndex from the event.
    if (event)
        GetStateOf(*event).SetEvent(event);
}

static int32_t GetDoubleClickTime()
{
    return 500; // milliseconds
}

void BindGUIEventCalls()
{
    BindField<&InputEvent::mousePosition, Vector2f>("mousePosition");
    BindField<&InputEvent::delta, Vector2f>("delta");
    BindField<&InputEvent::pointerType>("pointerType");
    BindField<&InputEvent::button>("button");
    BindField<&InputEvent::modifiers>("modifiers");
    BindField<&InputEvent::pressure, float>("pressure");
    BindField<&InputEvent::twist, float>("twist");
    BindField<&InputEvent::tilt, Vector2f>("tilt");
    BindField<&InputEvent::penStatus>("penStatus");
    BindField<&InputEvent::clickCount>("clickCount");
    // Passed as 16 bits without a sign, not as the default 32 bits with one.
    BindField<&InputEvent::character, uint16_t>("character");
    BindField<&InputEvent::keyCode>("keyCode");
    BindField<&InputEvent::displayIndex>("displayIndex");
    BindProperty<[](EventReceiver self) { return core::string(self->commandName); },
                 [](EventReceiver self, const core::string& name) { self->commandName = name; }>(EVENT, "commandName");
    // Has no setter. It gives the stored type, while the property "type" below asks the GUIState
    // and can answer differently for the same event.
    BindProperty<[](EventReceiver self) { return int32_t(self->type); }>(EVENT, "rawType");
    // The getter tells what the event means to the present window; the setter sets the raw type.
    BindProperty<[](EventReceiver self) { return int32_t(GetStateOf(*self).GetEventType(*self)); },
                 [](EventReceiver self, int32_t type) { self->type = uint64_t(int64_t(type)); }>(EVENT, "type");
    BindInternalCall(EVENT "::GetTypeForControl", [](EventReceiver self, int32_t controlID)
                     { return int32_t(GetStateOf(*self).GetTypeForControl(*self, controlID)); });
    // Changes the type alone, so position, button and keys can still be read from a used event.
    BindInternalCall(EVENT "::Internal_Use", [](EventReceiver self) { self->type = InputEvent::kUsed; });

    BindInternalCall<&CreateEvent>(EVENT "::Internal_Create");
    BindInternalCall<&DestroyEvent>(EVENT "::Internal_Destroy");
    // A null source gives a fresh default event, so the script gets an object to own in either
    // case.
    BindInternalCall(EVENT "::Internal_Copy",
                     [](const InputEvent* source) { return source ? new InputEvent(*source) : new InputEvent; });
    BindInternalCall<&CopyFromPtr>(EVENT "::CopyFromPtr");
    BindInternalCall(EVENT "::PopEvent",
                     [](Required<InputEvent, "outEvent"> event) { return GetGUIEventManager().PopEvent(*event); });
    BindInternalCall(EVENT "::GetEventCount", [] { return GetGUIEventManager().GetEventCount(); });
    BindInternalCall<&SetNativeEvent>(EVENT "::Internal_SetNativeEvent");
    BindInternalCall<&GetDoubleClickTime>(EVENT "::GetDoubleClickTime");
}
