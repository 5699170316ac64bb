// What the application asks of those who work for other machines, before it ends and while it waits.
#pragma once

bool IsRequestUnderWay();  // one that changes projects, or opens something. For the UI thread

bool ServesOtherMachines();  // with web pages, panels or web services: it does, or is about to. Any thread
