#include "Runtime/Input/InputManager.h"

#include "GameData/KeyNames.h"
#include "GameData/Managers.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/MemoryCacheWriter.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

#include <string>

using namespace GameData;

namespace
{
struct InputManagerTest : testing::Test, ObjectSystem
{
    InputManagerTest() { input.Reset(); }

    void Frame(float deltaTime = 0.1F)
    {
        input.InputEndFrame();
        input.ProcessInput(deltaTime);
    }

    InputManager& input = *MakeObject<InputManager>();
};
} // namespace

TEST(KeyCodes, HaveNames)
{
    const std::pair<int32_t, const char*> cases[] = {
        {8, "backspace"},
        {32, "space"},
        {33, "!"},
        {97, "a"},
        {126, "~"},
        {127, "delete"},
        {160, "world 0"},
        {255, "world 95"},
        {256, "[0]"},
        {270, "[+]"},
        {272, "equals"},
        {281, "page down"},
        {282, "f1"},
        {296, "f15"},
        {300, "numlock"},
        {310, "left cmd"},
        {322, "undo"},
        {323, "mouse 0"},
        {329, "mouse 6"},
        {349, "joystick button 19"},
        {350, "joystick 1 button 0"},
        {669, "joystick 16 button 19"},
    };
    for (const auto& [key, name] : cases)
    {
        EXPECT_STREQ(KeyToString(key), name);
        EXPECT_EQ(StringToKey(name), key) << name;
    }

    int named = 0;
    for (int32_t key = 0; key < kKeyCodeCount; ++key)
        if (KeyToString(key)[0])
        {
            EXPECT_EQ(StringToKey(KeyToString(key)), key);
            ++named;
        }
    EXPECT_EQ(named, 583);

    for (const char* unknown : {"", "Space", "left  ctrl", "joystick 17 button 0", "A"})
        EXPECT_EQ(StringToKey(unknown), 0) << unknown;
    for (const int32_t key : {-1, 0, 65, 670})
        EXPECT_STREQ(KeyToString(key), "");

    EXPECT_EQ(GetJoystickButtonKeyCode(0, 19), 349);
    EXPECT_EQ(GetJoystickButtonKeyCode(16, 19), 669);
    EXPECT_EQ(GetJoystickButtonKeyCode(17, 0) + GetJoystickButtonKeyCode(1, 20) + GetJoystickButtonKeyCode(-1, 0), 0);
}

TEST(KeyCodes, AreKnownToWhoeverWritesGameData)
{
    for (int32_t key = 1; key < kKeyCodeCount; ++key)
        EXPECT_EQ(IsKeyName(KeyToString(key)), *KeyToString(key) != 0) << KeyToString(key);
    for (const char* name :
         {"", "A", "Space", "spacebar", "f16", "[=]", "mouse 7", "joystick 17 button 0", "joystick 1"})
        EXPECT_FALSE(IsKeyName(name)) << name;
}

TEST_F(InputManagerTest, IsStoredAsTheBuildStoresIt)
{
    StoredObject stored = DefaultInputManager();
    EXPECT_EQ(DescribeLayout(input), DescribeLayout(stored));
    EXPECT_EQ(WriteStored(input), StoredBytes(stored)) << "the axes of a new project";

    FillWithDistinctValues(stored);
    int32_t key = kKeyJoystickButton0;
    for (size_t i = 0; i < stored["m_Axes"].Size(); ++i)
        for (const char* button : {"negativeButton", "positiveButton", "altNegativeButton", "altPositiveButton"})
            stored["m_Axes"][i][button] = KeyToString(key++);
    ReadStored(input, stored);
    EXPECT_EQ(WriteStored(input), StoredBytes(stored));

    stored["m_Axes"][0]["positiveButton"] = "no such key";
    ReadStored(input, stored);
    EXPECT_EQ(input.GetAxes()[0].positiveButton, kKeyNone);
}

TEST_F(InputManagerTest, OlderManagersGetTheAxesOfMenus)
{
    StoredObject stored = DefaultInputManager();
    const size_t count = stored["m_Axes"].Size();
    ReadStoredWithTypeTree(input, stored);
    EXPECT_EQ(input.GetAxes().size(), count);
    stored.version = 1;
    ReadStoredWithTypeTree(input, stored);
    ASSERT_EQ(input.GetAxes().size(), count + 3);
    EXPECT_EQ(input.GetAxes().back().m_Name, "Cancel");
}

TEST_F(InputManagerTest, KeysAreDownHeldAndUp)
{
    const auto getState = [&](int32_t key)
    {
        return std::string(input.GetKeyDown(key) ? "down " : "") + (input.GetKey(key) ? "held " : "") +
               (input.GetKeyUp(key) ? "up" : "");
    };
    input.SetKeyState('a', true);
    EXPECT_EQ(getState('a'), "down held ");
    input.InputEndFrame();
    input.SetKeyState('a', true); // repeats
    EXPECT_EQ(getState('a'), "held ");
    EXPECT_TRUE(input.GetAnyKey());
    EXPECT_FALSE(input.GetAnyKeyThisFrame());
    input.ResetInputAxes();
    input.SetKeyState('a', true, true);
    EXPECT_EQ(getState('a'), "held ") << "repeats, and is not pressed again";
    input.SetKeyState('a', false);
    EXPECT_EQ(getState('a'), "up");

    input.InputEndFrame();
    input.SetKeyState('b', true);
    input.SetKeyState('b', false);
    input.SetKeyState('c', false);
    EXPECT_EQ(getState('b'), "down held up") << "pressed and released within the frame";
    EXPECT_EQ(getState('c'), "");
    input.InputEndFrame();
    EXPECT_EQ(getState('b'), "");

    for (const int32_t noKey : {-1, 0, 670, 100000})
    {
        input.SetKeyState(noKey, true);
        EXPECT_EQ(getState(noKey), "");
    }
    EXPECT_FALSE(input.GetAnyKey());
}

TEST_F(InputManagerTest, PhysicalCommandKeysHaveTwoNames)
{
    for (const bool usePhysicalKeys : {false, true})
    {
        StoredObject stored = DefaultInputManager();
        stored["m_UsePhysicalKeys"] = usePhysicalKeys;
        ReadStored(input, stored);
        input.SetKeyState(kKeyLeftCommand, true);
        EXPECT_EQ(input.GetKey(kKeyLeftSuper), usePhysicalKeys);
        input.SetKeyState(kKeyLeftSuper, false);
        EXPECT_EQ(input.GetKeyUp(kKeyLeftCommand), usePhysicalKeys);
        input.ResetInputAxes();
    }
}

TEST_F(InputManagerTest, KeysMoveAxes)
{
    input.SetKeyState(kKeyRightArrow, true);
    Frame();
    EXPECT_FLOAT_EQ(input.GetAxis("Horizontal"), 0.3F);
    EXPECT_EQ(input.GetAxisRaw("Horizontal"), 1);
    EXPECT_EQ(input.GetAxis("horizontal"), 0);
    for (int i = 0; i < 5; ++i)
        Frame();
    EXPECT_EQ(input.GetAxis("Horizontal"), 1);

    input.SetKeyState(kKeyLeftArrow, true);
    Frame();
    EXPECT_EQ(input.GetAxis("Horizontal"), 1) << "both are held";
    EXPECT_EQ(input.GetAxisRaw("Horizontal"), 0);

    input.SetKeyState(kKeyRightArrow, false);
    Frame();
    EXPECT_EQ(input.GetAxis("Horizontal"), 0) << "snaps";
    Frame();
    EXPECT_FLOAT_EQ(input.GetAxis("Horizontal"), -0.3F);

    input.SetKeyState(kKeyLeftArrow, false);
    Frame(0.05F);
    EXPECT_FLOAT_EQ(input.GetAxis("Horizontal"), -0.15F);
    Frame();
    EXPECT_EQ(input.GetAxis("Horizontal"), 0);
}

TEST_F(InputManagerTest, OppositeKeysTurnAxesAtTheirOwnSpeed)
{
    StoredObject stored = DefaultInputManager();
    Field& steering = stored["m_Axes"][0];
    steering["snap"] = false;
    steering["gravity"] = 100.0F;
    steering["sensitivity"] = 1.0F;
    ReadStored(input, stored);
    input.SetKeyState(kKeyRightArrow, true);
    Frame(1);
    input.SetKeyState(kKeyRightArrow, false);
    input.SetKeyState(kKeyLeftArrow, true);
    Frame();
    EXPECT_EQ(input.GetAxis("Horizontal"), 0) << "not at the other end at once";
    Frame();
    EXPECT_FLOAT_EQ(input.GetAxis("Horizontal"), -0.1F);
}

TEST_F(InputManagerTest, JoysticksAndTheMouseMoveAxes)
{
    input.SetJoystickPosition(1, 0, 0.1F);
    Frame();
    EXPECT_EQ(input.GetAxis("Horizontal"), 0) << "in the dead zone";
    input.SetJoystickPosition(1, 0, 0.6F);
    input.SetJoystickPosition(2, 0, -0.6F);
    input.SetJoystickPosition(2, 1, -1);
    input.SetJoystickPosition(17, 0, 1);
    input.SetJoystickPosition(1, 28, 1);
    Frame();
    EXPECT_FLOAT_EQ(input.GetAxis("Horizontal"), (0.6F - 0.19F) / 0.81F) << "the first of equals";
    EXPECT_EQ(input.GetAxis("Vertical"), 1) << "inverted";
    input.SetJoystickPosition(2, 0, -0.7F);
    Frame();
    EXPECT_FLOAT_EQ(input.GetAxis("Horizontal"), -(0.7F - 0.19F) / 0.81F);

    input.SetMouseDelta({30, 0});
    input.ProcessInput(0.1F);
    EXPECT_FLOAT_EQ(input.GetAxis("Mouse X"), 3);
    EXPECT_FLOAT_EQ(input.GetAxisRaw("Mouse X"), 3);

    PlayerSettings& settings = *MakeObject<PlayerSettings>();
    SetManagerPtrInContext(kPlayerSettings, &settings);
    settings.activeInputHandler = 1;
    Frame();
    EXPECT_FLOAT_EQ(input.GetAxis("Mouse X"), 3) << "the manager rests";
}

TEST_F(InputManagerTest, ButtonsHaveSeveralKeys)
{
    for (const char* key : {"left ctrl", "mouse 0", "joystick button 0"})
    {
        input.SetKeyState(StringToKey(key), true);
        EXPECT_TRUE(input.GetButton("Fire1") && input.GetButtonDown("Fire1")) << key;
        input.SetKeyState(StringToKey(key), false);
        EXPECT_TRUE(input.GetButtonUp("Fire1")) << key;
        input.InputEndFrame();
        EXPECT_FALSE(input.GetButton("Fire1") || input.GetButtonUp("Fire1")) << key;
    }
}

TEST_F(InputManagerTest, ClusterNodesTakeOverTheState)
{
    input.SetKeyState('x', true);
    input.SetKeyState(669, true);
    input.SetKeyState('y', true);
    input.SetKeyState('y', false);
    input.SetJoystickPosition(16, 27, 0.5F);
    input.SetMousePosition({7, 8});
    dynamic_array<uint8_t> snapshot;
    MemoryCacheWriter sink(snapshot);
    StreamedBinaryWrite write(0);
    write.GetWriter().InitWrite(sink);
    input.TransferSnapshot(write);
    write.GetWriter().CompleteWriting();

    InputManager& other = *MakeObject<InputManager>();
    other.Reset();
    other.SetKeyState(kKeyRightArrow, true);
    other.ProcessInput(0.1F);
    const float own = other.GetAxis("Horizontal");
    MemoryCacheReader source(snapshot.data(), snapshot.size());
    StreamedBinaryRead read(0);
    read.GetReader().InitRead(source, 0, snapshot.size());
    other.TransferSnapshot(read);
    EXPECT_EQ(read.GetReader().End(), snapshot.size());
    EXPECT_TRUE(other.GetKey('x') && other.GetKey(669) && other.GetKeyUp('y'));
    EXPECT_FALSE(other.GetKey(kKeyRightArrow));
    EXPECT_EQ(other.GetJoystickPosition(16, 27), 0.5F);
    EXPECT_EQ(other.GetMousePosition(), Vector2f(7, 8));
    EXPECT_EQ(other.GetAxis("Horizontal"), own);
}

TEST_F(InputManagerTest, ForgetsWhatIsHeldButNotTheRest)
{
    input.SetKeyState('a', true);
    input.SetMousePosition({1, 2});
    input.SetJoystickPosition(1, 1, 1);
    input.AppendInputString("a");
    input.RequestQuit(7);
    input.ResetInputAxes();
    EXPECT_FALSE(input.GetAnyKey());
    EXPECT_EQ(input.GetJoystickPosition(1, 1), 0);
    EXPECT_EQ(input.GetMousePosition(), Vector2f(1, 2));
    EXPECT_EQ(input.GetInputString(), "a");
    EXPECT_TRUE(input.ShouldQuit());
    EXPECT_EQ(input.GetExitCode(), 7);
    input.CancelQuit();
    EXPECT_EQ(input.ShouldQuit() || input.IsQuitRequested() || input.GetExitCode() != 0, false);
}
