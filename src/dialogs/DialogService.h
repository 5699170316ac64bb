// The dialogs that programs ask for.
#pragma once
#include <functional>

class IServiceObject;
class VirtualInstrument;
IServiceObject* GetDialogService();
// Takes back the questions of programs that a viewer on another machine operates from now on: they ask him.
void TakeBackQuestions(const std::function<bool(VirtualInstrument& program)>& isOperatedElsewhere);
