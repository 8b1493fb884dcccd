#pragma once

/// What rays can meet, in the order in which a device finds it quickest. Without such a device it holds nothing: it
/// only stands for the script's object.
struct RayTracingAccelerationStructure
{
};
