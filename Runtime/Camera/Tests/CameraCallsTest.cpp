#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Camera/Tests/CameraSystem.h"

struct CameraCallsTest : testing::Test, CameraSystem
{
};

TEST_F(CameraCallsTest, ScriptsLookThroughCameras)
{
    TagManager& tags = *MakeObject<TagManager>();
    tags.Reset();
    SetManagerPtrInContext(kTagManager, &tags);
    RunScript("Game.CameraCalls", "CheckCameras");
}
