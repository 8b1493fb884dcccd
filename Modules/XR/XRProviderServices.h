#pragma once

// Services of the engine for XR plug-ins, and of XR plug-ins for the engine, besides their subsystems.

/// Lets plug-ins write to the console.
void RegisterXRTrace();

/// Lets a plug-in answer questions for matrices: see XRProviderMatrixHookInterface.
void StartXRProviderMatrixHook();
void StopXRProviderMatrixHook();
