#include "Platform/macOS/InputSystemProvider.h"

#include "Host/Clock.h"
#include "Host/Desktop.h"
#include "Host/GameControllers.h"
#include "Host/Joysticks.h"
#include "Platform/macOS/EventTranslation.h"
#include "Platform/macOS/HIDInputDevices.h"
#include "Platform/macOS/ScreenCoordinates.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/InputSystemInterface.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <memory>
#include <optional>
#include <utility>

namespace
{
constexpr uint32_t kReset = MakeInputCode("RSET"), kSync = MakeInputCode("SYNC");

uint64_t s_EventTicks; // of the event that is being told; 0: it happens now

/// The package drops what is older than the last that it has heard.
double GetEventTime(uint64_t ticks)
{
    static double s_Last;
    const double age = ticks != 0 ? double(Host::GetClockTicks() - ticks) * 1e-9 : 0;
    s_Last = std::max(s_Last, GetTimeSinceStartup() - age);
    return s_Last;
}

/// One that the package knows by the format of its state.
template <class State, uint32_t kFormat>
class BuiltInDevice : public InputDeviceCallbacks
{
public:
    void Register(const char* type)
    {
        m_Event.deviceID = GetInputSystemInterface()->RegisterDevice({.interface = "OSX", .type = type}, this);
    }
    void Send()
    {
        m_Event.time = GetEventTime(s_EventTicks);
        GetInputSystemInterface()->QueueEvent(m_Event);
    }
    int64_t Reset()
    {
        m_Event.state = {};
        Send();
        return 1;
    }
    uint16_t GetID() const { return m_Event.deviceID; }

protected:
    NativeStateEvent<State, kFormat> m_Event;
};

// --- Keyboard ---

// The package's keys by the machine's key codes. 0: no key.
// clang-format off
constexpr std::array<uint8_t, 128> kKeys = {
    15, 33, 18, 20, 22, 21, 40, 38, 17, 36, 0, 16, 31, 37, 19, 32,
    39, 34, 41, 42, 43, 44, 46, 45, 14, 49, 47, 13, 48, 50, 12, 29,
    35, 11, 23, 30, 2, 26, 24, 5, 25, 6, 10, 7, 9, 28, 27, 8,
    3, 1, 4, 65, 0, 60, 58, 57, 51, 72, 53, 55, 52, 54, 56, 0,
    0, 82, 0, 79, 0, 80, 0, 73, 0, 0, 0, 78, 77, 0, 81, 0,
    0, 83, 84, 85, 86, 87, 88, 89, 90, 91, 0, 92, 93, 0, 0, 0,
    98, 99, 100, 96, 101, 102, 0, 104, 0, 74, 0, 75, 0, 103, 0, 105,
    0, 76, 70, 68, 67, 71, 97, 69, 95, 66, 94, 61, 62, 64, 63, 0,
};
// clang-format on
constexpr uint32_t kKeyCount = 112;
constexpr uint32_t kIMESelectedKey = 111; ///< no key, but whether the user's keyboard is an input method

/// The keys whose names are the same in every keyboard layout.
constexpr std::pair<uint8_t, std::u16string_view> kKeyNames[] = {
    {1, u"Space"},     {2, u"Enter"},         {3, u"Tab"},          {60, u"Esc"},       {61, u"Left"},
    {62, u"Right"},    {63, u"Up"},           {64, u"Down"},        {65, u"Backspace"}, {66, u"Page Down"},
    {67, u"Page Up"},  {68, u"Home"},         {69, u"End"},         {70, u"Insert"},    {71, u"Delete"},
    {73, u"Num Lock"}, {74, u"Print Screen"}, {75, u"Scroll Lock"}, {76, u"Break"},     {77, u"Num Enter"},
    {78, u"Num /"},    {82, u"Num Del"},      {83, u"Num ="},       {94, u"F1"},        {95, u"F2"},
    {96, u"F3"},       {97, u"F4"},           {98, u"F5"},          {99, u"F6"},        {100, u"F7"},
    {101, u"F8"},      {102, u"F9"},          {103, u"F10"},        {104, u"F11"},      {105, u"F12"}};

constexpr std::pair<uint16_t, uint32_t> kModifierKeys[] = {{57, Host::kCapsLockFlag},    {63, Host::kFunctionFlag},
                                                           {56, Host::kLeftShiftFlag},   {60, Host::kRightShiftFlag},
                                                           {59, Host::kLeftControlFlag}, {62, Host::kRightControlFlag},
                                                           {58, Host::kLeftOptionFlag},  {61, Host::kRightOptionFlag},
                                                           {55, Host::kLeftCommandFlag}, {54, Host::kRightCommandFlag}};

std::optional<uint16_t> FindKeyCode(uint32_t key)
{
    const auto found = std::find(kKeys.begin(), kKeys.end(), key);
    return key != 0 && found != kKeys.end() ? std::optional(uint16_t(found - kKeys.begin())) : std::nullopt;
}

std::u16string GetKeyName(uint32_t key, uint16_t keyCode)
{
    for (const auto& [named, name] : kKeyNames)
        if (named == key)
            return std::u16string(name);
    const char16_t character = Host::Desktop::Get().GetKeyCharacter(keyCode);
    return character ? std::u16string(1, character) : std::u16string();
}

struct KeyboardState
{
    uint8_t keys[16];
};

class Keyboard final : public BuiltInDevice<KeyboardState, MakeInputCode("KEYS")>
{
public:
    bool IsDown(uint32_t key) const { return (m_Event.state.keys[key / 8] >> key % 8 & 1) != 0; }
    void SetKey(uint32_t key, bool isDown)
    {
        uint8_t& keys = m_Event.state.keys[key / 8];
        keys = uint8_t((keys & ~(1 << key % 8)) | isDown << key % 8);
    }
    void SendKey(uint32_t key, bool isDown)
    {
        SetKey(key, isDown);
        Send();
    }

    void HandleEvent(const Host::Event& event)
    {
        if (event.keyCode > UINT8_MAX)
            return;
        const uint32_t key = event.keyCode < kKeys.size() ? kKeys[event.keyCode] : 0;
        if (event.type != Host::kFlagsChanged)
        {
            if (!event.isRepeat)
                SendKey(key, event.type == Host::kKeyDown);
            return;
        }
        // The flags tell what is held, even if somebody else has heard it go down. Code 0 stands for all of them.
        for (const auto& [keyCode, flag] : kModifierKeys)
        {
            const bool isDown = (event.modifierFlags & flag) != 0;
            if (event.keyCode == keyCode || (event.keyCode == 0 && IsDown(kKeys[keyCode]) != isDown))
                SendKey(kKeys[keyCode], isDown);
        }
    }

    void UpdateIMESelected()
    {
        const bool isSelected = GetInputManager().GetIMEIsSelected();
        if (IsDown(kIMESelectedKey) != isSelected)
            SendKey(kIMESelectedKey, isSelected);
    }

    int64_t IOCTL(uint32_t code, void* buffer, int32_t size) override
    {
        switch (code)
        {
        case kReset:
            return Reset();
        case kSync:
            for (uint16_t keyCode = 0; keyCode < kKeys.size(); ++keyCode)
                if (kKeys[keyCode] != 0)
                    SetKey(kKeys[keyCode], Host::Desktop::Get().IsKeyDown(keyCode));
            Send();
            return 1;
        case MakeInputCode("IMEM"):
        {
            if (size != 1)
                return -1;
            const bool isWanted = *static_cast<const uint8_t*>(buffer) != 0;
            GetInputManager().SetTextFieldInput(isWanted);
            GetInputManager().SetIMEWanted(isWanted);
            return 1;
        }
        case MakeInputCode("IMEP"):
        {
            Vector2f position;
            if (size != sizeof(position))
                return -1;
            memcpy(&position, buffer, sizeof(position));
            GetInputManager().SetCompositionCursorPos(position);
            return 1;
        }
        case MakeInputCode("KBLT"):
            return DescribeLayout(static_cast<uint8_t*>(buffer), size);
        case MakeInputCode("KYCF"):
            return DescribeKey(static_cast<uint8_t*>(buffer), size);
        default:
            return -1;
        }
    }

private:
    /// Out: the length and the units of its name.
    static int64_t DescribeLayout(uint8_t* buffer, int32_t size)
    {
        const std::string name = Host::Desktop::Get().GetKeyboardLayout();
        const std::u16string units(name.begin(), name.end());
        const auto length = uint16_t(units.size());
        if (size < int32_t(sizeof(length) + length * sizeof(char16_t)))
            return -1;
        memcpy(buffer, &length, sizeof(length));
        memcpy(buffer + sizeof(length), units.data(), length * sizeof(char16_t));
        return 1;
    }

    /// In: the key. Out: its key code, and the length and units of its name, of which as many as fit before a 0.
    static int64_t DescribeKey(uint8_t* buffer, int32_t size)
    {
        constexpr int32_t kNameOffset = 6;
        uint32_t key;
        if (size < kNameOffset + int32_t(sizeof(char16_t)))
            return -1;
        memcpy(&key, buffer, sizeof(key));
        const std::optional<uint16_t> keyCode = key < kKeyCount ? FindKeyCode(key) : std::nullopt;
        if (!keyCode)
            return -1;
        const std::u16string name = GetKeyName(key, *keyCode);
        const uint32_t code = *keyCode;
        const auto length = uint16_t(std::min(name.size(), size_t(size - kNameOffset) / sizeof(char16_t) - 1));
        memcpy(buffer, &code, sizeof(code));
        memcpy(buffer + sizeof(code), &length, sizeof(length));
        memcpy(buffer + kNameOffset, name.data(), length * sizeof(char16_t));
        memset(buffer + kNameOffset + length * sizeof(char16_t), 0, sizeof(char16_t));
        return 1;
    }
};
Keyboard s_Keyboard;

// --- Mouse and pen. Positions are pixels of the game's image. ---

constexpr float kSensitivity = 0.25F; // as the input manager has it

Vector2f GetDelta(const Host::Event& event)
{
    return Vector2f(float(event.delta.x) * kSensitivity, float(event.delta.y) * -kSensitivity);
}

struct MouseState
{
    Vector2f position;
    Vector2f delta;
    Vector2f scroll;
    uint16_t buttons; ///< left, right, any other
    uint16_t display;
    uint16_t clickCount;
    uint16_t reserved;
};
static_assert(sizeof(MouseState) == 32);

class Mouse final : public BuiltInDevice<MouseState, MakeInputCode("MOUS")>
{
public:
    /// Sends what has moved since the last event, and forgets it.
    void SendMovement()
    {
        Send();
        m_Event.state.delta = m_Event.state.scroll = Vector2f(0, 0);
    }

    void Press(int button, bool isDown, int32_t clickCount)
    {
        MouseState& state = m_Event.state;
        state.buttons = uint16_t((state.buttons & ~(1 << button)) | isDown << button);
        state.clickCount = uint16_t(clickCount);
        SendMovement();
    }
    void Move(const Host::Event& event)
    {
        GetMousePositionInRenderPixels(m_Event.state.position, &event);
        m_Event.state.delta = GetDelta(event);
        SendMovement();
    }
    void Scroll(const Host::Event& event)
    {
        const Vector2f scrolled = GetScrollDelta(event, kScrollPoints);
        m_Event.state.scroll = Vector2f(-scrolled.x, scrolled.y);
        SendMovement();
    }
    void Refresh()
    {
        GetMousePositionInRenderPixels(m_Event.state.position);
        SendMovement();
    }

    int64_t IOCTL(uint32_t code, void* buffer, int32_t size) override
    {
        if (code == kReset)
            return Reset();
        if (code == kSync)
        {
            Vector2f position;
            if (!GetMousePositionInRenderPixels(position))
                return -1;
            m_Event.state = {.position = position, .buttons = uint16_t(Host::Desktop::Get().GetMouseButtons() & 7)};
            Send();
            return 1;
        }
        return code == MakeInputCode("WPMS") && size >= int32_t(sizeof(Vector2f)) && Warp(buffer) ? 1 : -1;
    }

private:
    static bool Warp(const void* buffer)
    {
        const ScreenManagerOSXStandalone* const screenManager = ScreenManagerOSXStandalone::Get();
        const std::optional<DisplayViewGeometry> geometry =
            screenManager ? screenManager->GetDisplayViewGeometry(0) : std::nullopt;
        if (!geometry || geometry->size == Vector2f(0, 0))
            return false;
        Vector2f position;
        memcpy(&position, buffer, sizeof(position));
        Host::Desktop::Get().WarpMouse(
            ConvertRenderPixelToScreenPoint(*screenManager->GetView(0), *geometry, position));
        return true;
    }
};
Mouse s_Mouse;

struct PenState
{
    Vector2f position;
    Vector2f delta;
    Vector2f tilt;
    float pressure;
    float twist; ///< in turns
    uint16_t buttons;
    uint16_t display;
};
static_assert(sizeof(PenState) == 36);

class Pen final : public BuiltInDevice<PenState, MakeInputCode("PEN ")>
{
public:
    /// Returns false for the mouse's own.
    bool HandleEvent(const Host::Event& event)
    {
        if (event.pointerKind == Host::kMouseEvent)
            return false;
        PenState& state = m_Event.state;
        if (event.pointerKind == Host::kPenProximityEvent)
        {
            state.buttons = uint16_t((state.buttons & ~kInRange) | (event.hasLeft ? 0 : kInRange));
            m_IsEraser = event.isEraser;
        }
        else
        {
            GetMousePositionInRenderPixels(state.position, &event);
            state.delta = GetDelta(event);
            state.tilt = Vector2f(float(event.tilt.x), float(-event.tilt.y));
            state.pressure = event.pressure;
            state.twist = event.rotation / 360;
            state.buttons = uint16_t((state.buttons & kInRange) |
                                     (event.penButtons & Host::kPenTip ? m_IsEraser ? kEraser : kTip : 0) |
                                     (event.penButtons & Host::kPenLowerSide ? kLowerSide : 0) |
                                     (event.penButtons & Host::kPenUpperSide ? kUpperSide : 0));
        }
        Send();
        return true;
    }

    int64_t IOCTL(uint32_t code, void*, int32_t) override
    {
        if (code != kReset)
            return -1;
        m_IsEraser = false;
        return Reset();
    }

private:
    enum Button : uint16_t
    {
        kTip = 1,
        kEraser = 2,
        kLowerSide = 4,
        kUpperSide = 8,
        kInRange = 16
    };
    bool m_IsEraser = false;
};
Pen s_Pen;

// --- Game pads ---

struct GamepadState
{
    uint32_t buttons;
    Vector2f leftStick;
    Vector2f rightStick;
    float leftTrigger;
    float rightTrigger;
    float motion[13]; ///< unused: these game pads don't tell it
};
static_assert(sizeof(GamepadState) == 80);

/// Is asked on the package's thread, and reports what has changed.
class Gamepad final : public InputDeviceCallbacks
{
public:
    explicit Gamepad(std::shared_ptr<Host::GameController> controller) : m_Controller(std::move(controller))
    {
        m_ID = GetInputSystemInterface()->RegisterDevice(
            {.interface = "GameController", .type = "ExtendedGamepad", .product = m_Controller->GetName().c_str()},
            this);
    }
    ~Gamepad() override
    {
        if (InputSystemInterface* const inputSystem = GetInputSystemInterface())
            inputSystem->ReportDeviceRemoved(m_ID, -1);
    }

    const std::shared_ptr<Host::GameController>& GetController() const { return m_Controller; }

    /// The package resets the pad by itself, but has to hear of what is still held.
    int64_t IOCTL(uint32_t code, void*, int32_t) override
    {
        if (code == kReset)
            m_WasReset = true;
        return -1;
    }
    bool NeedsPolling() const override { return true; }
    void Poll() override
    {
        constexpr uint32_t kShoulders =
            Host::GameControllerState::kLeftShoulder | Host::GameControllerState::kRightShoulder;
        const Host::GameControllerState now = m_Controller->GetState();
        const GamepadState state = {.buttons = (now.buttons & ~kShoulders) | (now.buttons & kShoulders) << 2,
                                    .leftStick = {now.leftStick[0], now.leftStick[1]},
                                    .rightStick = {now.rightStick[0], now.rightStick[1]},
                                    .leftTrigger = now.leftTrigger,
                                    .rightTrigger = now.rightTrigger,
                                    .motion = {}};
        m_Event.deviceID = m_ID;
        if (m_Event.deviceID == 0)
            return;
        if (!m_WasReset.exchange(false) && memcmp(&state, &m_Event.state, sizeof(state)) == 0)
            return;
        m_Event.state = state;
        m_Event.time = GetTimeSinceStartup();
        GetInputSystemInterface()->QueueEvent(m_Event);
    }

private:
    const std::shared_ptr<Host::GameController> m_Controller;
    std::atomic<uint16_t> m_ID{0}; ///< 0: not known yet, though other threads may ask
    std::atomic<bool> m_WasReset{false};
    NativeStateEvent<GamepadState, MakeInputCode("GPAD")> m_Event;
};
std::vector<std::unique_ptr<Gamepad>> s_Gamepads;

// --- Start and end ---

bool s_IsStarted;

bool IsStarted()
{
    return s_IsStarted && GetInputSystemInterface();
}

void OnScreenSizeChanged(int32_t, int32_t, bool)
{
    if (IsStarted())
        s_Mouse.Refresh();
}

void OnKeyboardLayoutChanged()
{
    if (IsStarted())
        GetInputSystemInterface()->ReportDeviceConfigurationChanged(s_Keyboard.GetID(), -1);
}

void StopInputSystemProvider()
{
    if (IsStarted())
    {
        GetInputSystemInterface()->Shutdown();
        s_Gamepads.clear();
        ForgetHIDInputDevices();
    }
    GlobalCallbacks::Get().screenSizeChanged.Unregister(&OnScreenSizeChanged);
    s_IsStarted = false;
}
} // namespace

void StartInputSystemProvider()
{
    InputSystemInterface* const inputSystem = GetInputSystemInterface();
    if (!inputSystem || std::exchange(s_IsStarted, true))
        return;
    inputSystem->Initialize();
    Host::StartJoysticks();
    s_Keyboard.Register("Keyboard");
    s_Mouse.Register("Mouse");
    s_Pen.Register("Pen");
    Host::Desktop& desktop = Host::Desktop::Get();
    desktop.onKeyboardLayoutChanged = [others = std::move(desktop.onKeyboardLayoutChanged)]
    {
        if (others)
            others();
        OnKeyboardLayoutChanged();
    };
    GlobalCallbacks::Get().screenSizeChanged.Register(&OnScreenSizeChanged);
    if (!GlobalCallbacks::Get().playerCleanup.IsRegistered(&StopInputSystemProvider))
        GlobalCallbacks::Get().playerCleanup.Register(&StopInputSystemProvider);
}

void UpdateInputSystemDevices()
{
    if (!IsStarted())
        return;
    UpdateHIDInputDevices();
    if (!Host::HaveGameControllersChanged())
        return;
    const std::vector<std::shared_ptr<Host::GameController>> controllers = Host::FindGameControllers();
    std::erase_if(s_Gamepads, [&](const std::unique_ptr<Gamepad>& gamepad)
                  { return !contains(controllers, gamepad->GetController()); });
    for (const std::shared_ptr<Host::GameController>& controller : controllers)
        if (std::ranges::find(s_Gamepads, controller, [](const auto& gamepad) { return gamepad->GetController(); }) ==
            s_Gamepads.end())
            s_Gamepads.push_back(std::make_unique<Gamepad>(controller));
}

// --- Events ---

void QueueInputSystemEvent(const Host::Event& event)
{
    if (!IsStarted())
        return;
    s_EventTicks = event.ticks;
    switch (event.type)
    {
    case Host::kLeftMouseDown:
    case Host::kRightMouseDown:
    case Host::kOtherMouseDown:
    case Host::kLeftMouseUp:
    case Host::kRightMouseUp:
    case Host::kOtherMouseUp:
        if (!s_Pen.HandleEvent(event))
            s_Mouse.Press(std::min(event.buttonNumber, 2),
                          event.type == Host::kLeftMouseDown || event.type == Host::kRightMouseDown ||
                              event.type == Host::kOtherMouseDown,
                          event.clickCount);
        break;
    case Host::kMouseMoved:
    case Host::kLeftMouseDragged:
    case Host::kRightMouseDragged:
    case Host::kOtherMouseDragged:
        if (!s_Pen.HandleEvent(event))
            s_Mouse.Move(event);
        break;
    case Host::kScrollWheel:
        s_Mouse.Scroll(event);
        break;
    case Host::kKeyDown:
    case Host::kKeyUp:
    case Host::kFlagsChanged:
        s_Keyboard.UpdateIMESelected();
        s_Keyboard.HandleEvent(event);
        break;
    default:
        break;
    }
    s_EventTicks = 0;
}

void QueueTextInput(const std::u16string& text, uint64_t ticks)
{
    if (IsStarted())
        for (const char16_t unit : text)
            GetInputSystemInterface()->QueueTextEvent(s_Keyboard.GetID(), unit, GetEventTime(ticks));
}

void QueueIMECompositionForEvent(const std::u16string& composition)
{
    if (!IsStarted())
        return;
    s_Keyboard.UpdateIMESelected();
    GetInputSystemInterface()->QueueCompositionEvent(s_Keyboard.GetID(), composition.data(),
                                                     uint32_t(composition.size()), GetEventTime(0));
    struct : NativeInputEvent
    {
        uint32_t length;
        char16_t text[64];
    } event = {{kInputEventCompositionString, sizeof(event), s_Keyboard.GetID(), GetEventTime(0)}, 0, {}};
    event.length = uint32_t(std::min(composition.size(), std::size(event.text)));
    std::copy_n(composition.data(), event.length, event.text);
    GetInputSystemInterface()->QueueEvent(event);
}

void NotifyInputSystemOfMouseWarp(float x, float y)
{
    if (IsStarted())
        s_Mouse.Move({.type = Host::kMouseMoved, .location = {x, y}});
}
