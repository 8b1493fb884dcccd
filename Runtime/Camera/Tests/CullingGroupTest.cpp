/*
 * Drives a script through two rounds of culling with one camera: the script prepares the groups
 * and, after each round, checks the events it received, so what is expected is written there and
 * not here.
 */
#include "Runtime/Camera/CullingGroup.h"

#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Tests/CameraSystem.h"

struct CullingGroupTest : testing::Test, CameraSystem
{
};

TEST_F(CullingGroupTest, ScriptsHearWhatACameraSees)
{
    RunScript("Game.CullingGroups", "Prepare");
    Camera& camera = *FindGameObject("Camera").GetComponent<Camera>();
    camera.SetFar(100);
    for (const char* check : {"CheckEvents", "CheckChanges"})
    {
        CullResults cull;
        camera.CalculateCullingParameters(cull.parameters);
        CullingGroup::CullAllAndSendEvents(cull);
        CullingGroup::CullAllAndSendEvents(cull); // nothing has changed
        RunScript("Game.CullingGroups", check);
    }
}
