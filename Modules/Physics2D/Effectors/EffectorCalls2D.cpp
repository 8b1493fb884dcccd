#include "Modules/Physics2D/Effectors/AreaEffector2D.h"
#include "Modules/Physics2D/Effectors/BuoyancyEffector2D.h"
#include "Modules/Physics2D/Effectors/ConstantForce2D.h"
#include "Modules/Physics2D/Effectors/PlatformEffector2D.h"
#include "Modules/Physics2D/Effectors/SurfaceEffector2D.h"
#include "Modules/Physics2D/Physics2DCalls.h"
#include "Modules/Physics2D/SettingCalls2D.h"

static void BindEffector()
{
    constexpr const char* kClass = "QuarnEngine.Effector2D";
    using E = Effector2D;
    BindProperty<&E::GetUseColliderMask, &E::SetUseColliderMask>(kClass, "useColliderMask");
    BindProperty<[](E& self) { return int32_t(self.GetColliderMask()); },
                 [](E& self, int32_t layers) { self.SetColliderMask(uint32_t(layers)); }>(kClass, "colliderMask");
    BindProperty<[](E&) { return true; }>(kClass, "requiresCollider");
    BindProperty<&E::IsForTriggers>(kClass, "designedForTrigger");
    BindProperty<[](E& self) { return !self.IsForTriggers(); }>(kClass, "designedForNonTrigger");
}

static void BindArea()
{
    constexpr const char* kClass = "QuarnEngine.AreaEffector2D";
    using E = AreaEffector2D;
    using S = AreaSettings2D;
    BindSetting2D<E, &S::forceAngle>(kClass, "forceAngle");
    BindSetting2D<E, &S::useGlobalAngle>(kClass, "useGlobalAngle");
    BindSetting2D<E, &S::forceMagnitude>(kClass, "forceMagnitude");
    BindSetting2D<E, &S::forceVariation>(kClass, "forceVariation");
    BindSetting2D<E, &S::drag>(kClass, "drag");
    BindSetting2D<E, &S::angularDrag>(kClass, "angularDrag");
    BindSetting2D<E, &S::forceTarget>(kClass, "forceTarget");
}

static void BindPoint()
{
    constexpr const char* kClass = "QuarnEngine.PointEffector2D";
    using E = PointEffector2D;
    using S = PointSettings2D;
    BindSetting2D<E, &S::forceMagnitude>(kClass, "forceMagnitude");
    BindSetting2D<E, &S::forceVariation>(kClass, "forceVariation");
    BindSetting2D<E, &S::distanceScale>(kClass, "distanceScale");
    BindSetting2D<E, &S::drag>(kClass, "drag");
    BindSetting2D<E, &S::angularDrag>(kClass, "angularDrag");
    BindSetting2D<E, &S::forceSource>(kClass, "forceSource");
    BindSetting2D<E, &S::forceTarget>(kClass, "forceTarget");
    BindSetting2D<E, &S::forceMode>(kClass, "forceMode");
}

static void BindBuoyancy()
{
    constexpr const char* kClass = "QuarnEngine.BuoyancyEffector2D";
    using E = BuoyancyEffector2D;
    using S = BuoyancySettings2D;
    BindSetting2D<E, &S::surfaceLevel>(kClass, "surfaceLevel");
    BindSetting2D<E, &S::density>(kClass, "density");
    BindSetting2D<E, &S::linearDrag>(kClass, "linearDrag");
    BindSetting2D<E, &S::angularDrag>(kClass, "angularDrag");
    BindSetting2D<E, &S::flowAngle>(kClass, "flowAngle");
    BindSetting2D<E, &S::flowMagnitude>(kClass, "flowMagnitude");
    BindSetting2D<E, &S::flowVariation>(kClass, "flowVariation");
}

static void BindPlatform()
{
    constexpr const char* kClass = "QuarnEngine.PlatformEffector2D";
    using E = PlatformEffector2D;
    using S = PlatformSettings2D;
    BindSetting2D<E, &S::useOneWay>(kClass, "useOneWay");
    BindSetting2D<E, &S::useOneWayGrouping>(kClass, "useOneWayGrouping");
    BindSetting2D<E, &S::useSideFriction>(kClass, "useSideFriction");
    BindSetting2D<E, &S::useSideBounce>(kClass, "useSideBounce");
    BindSetting2D<E, &S::surfaceArc>(kClass, "surfaceArc");
    BindSetting2D<E, &S::sideArc>(kClass, "sideArc");
    BindSetting2D<E, &S::rotationalOffset>(kClass, "rotationalOffset");
}

static void BindSurface()
{
    constexpr const char* kClass = "QuarnEngine.SurfaceEffector2D";
    using E = SurfaceEffector2D;
    using S = SurfaceSettings2D;
    BindSetting2D<E, &S::speed>(kClass, "speed");
    BindSetting2D<E, &S::speedVariation>(kClass, "speedVariation");
    BindSetting2D<E, &S::forceScale>(kClass, "forceScale");
    BindSetting2D<E, &S::useContactForce>(kClass, "useContactForce");
    BindSetting2D<E, &S::useFriction>(kClass, "useFriction");
    BindSetting2D<E, &S::useBounce>(kClass, "useBounce");
}

static void BindConstantForce()
{
    constexpr const char* kClass = "QuarnEngine.ConstantForce2D";
    BindSetting2D<ConstantForce2D, &ConstantForceSettings2D::force>(kClass, "force");
    BindSetting2D<ConstantForce2D, &ConstantForceSettings2D::relativeForce>(kClass, "relativeForce");
    BindSetting2D<ConstantForce2D, &ConstantForceSettings2D::torque>(kClass, "torque");
}

void BindEffector2DCalls()
{
    BindEffector();
    BindArea();
    BindPoint();
    BindBuoyancy();
    BindPlatform();
    BindSurface();
    BindConstantForce();
}
