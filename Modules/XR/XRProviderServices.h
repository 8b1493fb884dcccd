#pragma once

// What XR plug-ins get from the engine, or bring along, besides their subsystems.

/// Lets them write to the console.
void RegisterXRTrace();

/// Lets one of them answer questions for matrices: see XRProviderMatrixHookInterface.
void StartXRProviderMatrixHook();
void StopXRProviderMatrixHook();
