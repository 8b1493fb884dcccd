/*
 * Runs two script methods, one on texture formats and one on painted pixels, in a scripting system
 * with a recorder held beside it as the device.
 */
#include "Runtime/Graphics/Texture2D.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/TextureRecorder.h"

#include <gtest/gtest.h>

struct TextureCallsTest : testing::Test, ScriptingSystem
{
    TextureRecorder device;
};

TEST_F(TextureCallsTest, ScriptsAskForFormats)
{
    ASSERT_TRUE(Texture2D::Create()->InitTexture(1, 1, kTextureFormatRGBA32));
    RunScript("Game.TextureCalls", "CheckFormat");
}

TEST_F(TextureCallsTest, ScriptsPaintTextures)
{
    RunScript("Game.TextureCalls", "CheckPixels");
}
