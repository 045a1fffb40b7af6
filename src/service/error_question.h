#pragma once

#include "agent/operational_context.h"

// The messages in which an operation asks what to do about an error, and gets the answer:
//
//     event       "Target", "Title", "Message", "Details" (only of an error with a reason),
//                 "Actions", "Code", "Event"
//     response    "Response"
//
// All numbers are decimal. Who is asked, and what counts where there is nobody: the contexts of
// tasks/execution_context.h.
namespace VizOdiziv {

// Asks about the error; `actions` is the mask of the possible answers.
Core::NamedTexts ConvertErrorToMessage(const Common::Error& error, uint32_t actions);

// Puts the chosen action into the message.
void MakeResponseMessage(uint32_t response, Core::NamedTexts& message);

// The chosen action. 0 when the message tells none, which is a safe assertion, or no number.
uint32_t ConvertResponse(const Core::NamedTexts& message);

}  // namespace VizOdiziv
