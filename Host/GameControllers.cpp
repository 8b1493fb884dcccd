#include "Host/GameControllers.h"

#include <SDL2/SDL.h>
#include <algorithm>
#include <atomic>

namespace
{
constexpr std::pair<SDL_GameControllerButton, uint32_t> kButtons[] = {
    {SDL_CONTROLLER_BUTTON_DPAD_UP, Host::GameControllerState::kUp},
    {SDL_CONTROLLER_BUTTON_DPAD_DOWN, Host::GameControllerState::kDown},
    {SDL_CONTROLLER_BUTTON_DPAD_LEFT, Host::GameControllerState::kLeft},
    {SDL_CONTROLLER_BUTTON_DPAD_RIGHT, Host::GameControllerState::kRight},
    {SDL_CONTROLLER_BUTTON_Y, Host::GameControllerState::kY},
    {SDL_CONTROLLER_BUTTON_B, Host::GameControllerState::kB},
    {SDL_CONTROLLER_BUTTON_A, Host::GameControllerState::kA},
    {SDL_CONTROLLER_BUTTON_X, Host::GameControllerState::kX},
    {SDL_CONTROLLER_BUTTON_LEFTSHOULDER, Host::GameControllerState::kLeftShoulder},
    {SDL_CONTROLLER_BUTTON_RIGHTSHOULDER, Host::GameControllerState::kRightShoulder}};

class SdlGameController final : public Host::GameController
{
public:
    explicit SdlGameController(SDL_GameController* controller) : m_Sdl(controller)
    {
        const char* const name = SDL_GameControllerName(controller);
        m_Name = name ? name : "";
    }
    ~SdlGameController() override { SDL_GameControllerClose(m_Sdl); }

    SDL_GameController* GetSdl() const { return m_Sdl; }
    const std::string& GetName() const override { return m_Name; }

    Host::GameControllerState GetState() const override
    {
        Host::GameControllerState state;
        for (const auto& [button, bit] : kButtons)
            state.buttons |= SDL_GameControllerGetButton(m_Sdl, button) ? bit : 0;
        state.leftStick[0] = GetAxis(SDL_CONTROLLER_AXIS_LEFTX);
        state.leftStick[1] = -GetAxis(SDL_CONTROLLER_AXIS_LEFTY);
        state.rightStick[0] = GetAxis(SDL_CONTROLLER_AXIS_RIGHTX);
        state.rightStick[1] = -GetAxis(SDL_CONTROLLER_AXIS_RIGHTY);
        state.leftTrigger = GetAxis(SDL_CONTROLLER_AXIS_TRIGGERLEFT);
        state.rightTrigger = GetAxis(SDL_CONTROLLER_AXIS_TRIGGERRIGHT);
        return state;
    }

private:
    float GetAxis(SDL_GameControllerAxis axis) const
    {
        return std::max(float(SDL_GameControllerGetAxis(m_Sdl, axis)) / SDL_JOYSTICK_AXIS_MAX, -1.0F);
    }

    SDL_GameController* const m_Sdl;
    std::string m_Name;
};

std::atomic<bool> s_HaveChanged{true};
std::vector<std::weak_ptr<SdlGameController>> s_Known;

int OnEvent(void*, SDL_Event* event)
{
    if (event->type == SDL_CONTROLLERDEVICEADDED || event->type == SDL_CONTROLLERDEVICEREMOVED)
        s_HaveChanged = true;
    return 0;
}

bool Start()
{
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1"); // or the player could not be interrupted
    if (SDL_InitSubSystem(SDL_INIT_GAMECONTROLLER) != 0)
        return false;
    SDL_AddEventWatch(&OnEvent, nullptr);
    return true;
}
} // namespace

std::vector<std::shared_ptr<Host::GameController>> Host::FindGameControllers()
{
    static const bool s_IsStarted = Start();
    std::vector<std::shared_ptr<GameController>> found;
    std::vector<std::weak_ptr<SdlGameController>> known;
    for (int i = 0; s_IsStarted && i < SDL_NumJoysticks(); ++i)
    {
        SDL_GameController* const sdl = SDL_IsGameController(i) ? SDL_GameControllerOpen(i) : nullptr;
        if (!sdl)
            continue;
        std::shared_ptr<SdlGameController> controller;
        for (const std::weak_ptr<SdlGameController>& other : s_Known)
            if (const std::shared_ptr<SdlGameController> same = other.lock(); same && same->GetSdl() == sdl)
                controller = same;
        if (controller)
            SDL_GameControllerClose(sdl); // it counts how often it was opened
        else
            controller = std::make_shared<SdlGameController>(sdl);
        known.push_back(controller);
        found.push_back(std::move(controller));
    }
    s_Known = std::move(known);
    return found;
}

bool Host::HaveGameControllersChanged()
{
    return s_HaveChanged.exchange(false);
}
